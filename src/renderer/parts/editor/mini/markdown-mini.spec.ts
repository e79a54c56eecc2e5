import { Component, signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { EditorView } from '@codemirror/view';
import { MarkdownMiniComponent } from './markdown-mini.ts';

@Component({
  imports: [MarkdownMiniComponent],
  template: '<cvl-markdown-mini placeholder="What to do" [value]="value()" (valueChange)="write($event)" />',
})
class Form {
  readonly value = signal('one');
  readonly written: string[] = [];
  write(text: string): void {
    this.written.push(text);
    this.value.set(text);
  }
}

// Nothing is laid out in the test's document.
Range.prototype.getClientRects = () => [] as unknown as DOMRectList;

test('a form hears what is typed, and can give another text', async () => {
  const fixture = TestBed.createComponent(Form);
  await fixture.whenStable();
  const form = fixture.componentInstance;
  const view = EditorView.findFromDOM(fixture.nativeElement as HTMLElement)!;
  const typed = (insert: string) => ({ changes: { from: view.state.doc.length, insert }, userEvent: 'input.type' });

  view.dispatch({ ...typed(' two'), selection: { anchor: 2 } });
  await fixture.whenStable();
  expect([form.written, view.state.doc.toString(), view.state.selection.main.head]).toEqual([
    ['one two'],
    'one two',
    2,
  ]);

  form.value.set('other');
  await fixture.whenStable();
  expect([form.written, view.state.doc.toString()]).toEqual([['one two'], 'other']);

  form.value.set('one two'); // back to what it said last
  await fixture.whenStable();
  expect(view.state.doc.toString()).toBe('one two');
  fixture.destroy();
});
