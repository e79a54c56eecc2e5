import { Component, signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { ToastService } from '../../ui/overlays/toast.ts';
import { BRIDGE } from '../bridge.ts';
import { EngineService } from '../engine/engine-service.ts';
import { NavigationService } from '../navigation/navigation-service.ts';
import { UiStateService } from '../navigation/ui-state-service.ts';
import { MarkdownPipe } from './markdown-pipe.ts';
import { ProseLinks } from './prose-links.ts';
import { renderMarkdown } from './render-markdown.ts';
import { parseWikiLinkValue } from './wiki-links.ts';

const external = (href: string) => `href="${href}" target="_blank" rel="noopener noreferrer"`;

test.each([
  ['See [[Plan|the plan]]', '<p>See <a href="" class="cvl-wikilink" data-page="Plan">the plan</a></p>'],
  ['`[[Plan]]`', '<p><code>[[Plan]]</code></p>'],
  ['==🟢 done== ==plain== a == b', '<p><mark class="cvl-highlight-green"> done</mark> <mark>plain</mark> a == b</p>'],
  [
    '==a **b** [[C]]== ==',
    '<p><mark>a <strong>b</strong> <a href="" class="cvl-wikilink" data-page="C">C</a></mark> ==</p>',
  ],
  ['[a](https://a.org) [b](Notes/B.md)', `<p><a ${external('https://a.org')}>a</a> <a href="Notes/B.md">b</a></p>`],
  [
    '[a](team:agents/A.md) [b](mailto:a@b.c)',
    `<p><a href="team:agents/A.md">a</a> <a ${external('mailto:a@b.c')}>b</a></p>`,
  ],
  [
    '- [x] a',
    '<ul class="contains-task-list">\n<li class="task-list-item"><input type="checkbox" checked="" disabled="" aria-label="a"> a</li>\n</ul>',
  ],
  [
    '> [!warning]- Mind **this**\n> and that',
    '<blockquote class="cvl-callout cvl-callout-warn">\n<p class="cvl-callout-title">Mind <strong>this</strong></p>\n<p>and that</p>\n</blockquote>',
  ],
  [
    '> [!tip]\n> Rest',
    '<blockquote class="cvl-callout cvl-callout-tip">\n<p class="cvl-callout-title">Tip</p>\n<p>Rest</p>\n</blockquote>',
  ],
  [' \n ', ''],
])('%j', (markdown, html) => expect(renderMarkdown(markdown)).toBe(html));

test('line breaks stay where they are asked for', () => {
  expect(renderMarkdown('a\nb')).toBe('<p>a\nb</p>');
  expect(renderMarkdown('a\nb', { breaks: true })).toBe('<p>a<br>\nb</p>');
});

test('code is coloured by its language', () => {
  expect(renderMarkdown('```js\nlet a\n```')).toContain('<span class="hljs-keyword">let</span>');
  expect(renderMarkdown('```nonsense\nlet a\n```')).toContain('let a');
});

test.each([
  '<script>alert(1)</script>',
  '![a](https://a.org/p.png)',
  '<img src=x onerror=alert(1)>',
  '<div class="cvl-dialog" style="position:fixed">a</div>',
  'a <iframe src="https://a.org"></iframe>',
  '[a](javascript:alert(1))',
  '[a](JaVaScRiPt&colon;alert(1))',
  '[a](data:text/html,<script>alert(1)</script>)',
  '[a]( "x\\" onclick=alert(1) \\"")',
  '[[x" onclick="alert(1)]]',
])('nothing of %j can run or load', (markdown) => {
  const page = document.createElement('div');
  page.innerHTML = renderMarkdown(markdown);
  const attributes = Array.from(page.querySelectorAll('*')).flatMap((element) => element.getAttributeNames());
  expect(page.querySelector('script, img, iframe, div, style')).toBeNull();
  expect(attributes.filter((name) => !['href', 'title', 'class', 'data-page', 'target', 'rel'].includes(name))).toEqual(
    [],
  );
  expect(Array.from(page.querySelectorAll('a'), (link) => link.protocol)).not.toContain('javascript:');
});

declare const process: { threadCpuUsage(): { user: number } };
/** In milliseconds of this thread, which do not grow while others have the processor. */
function workOf(work: () => unknown): number {
  const before = process.threadCpuUsage().user;
  work();
  return (process.threadCpuUsage().user - before) / 1000;
}

test.each([
  ['quotes', '>'.repeat(20_000)],
  ['lists', '- '.repeat(20_000)],
  ['emphasis', `${'*'.repeat(20_000)}a`],
  ['nested emphasis', '*a _b '.repeat(5000) + 'c_ d* '.repeat(5000)],
  ['nested list items', Array.from({ length: 500 }, (_, depth) => `${'  '.repeat(depth)}- a`).join('\n')],
  ['brackets', '['.repeat(20_000)],
  ['wiki links', '[[a|'.repeat(20_000)],
  ['marks', '==a '.repeat(10_000)],
])('text made of %s does not stop the window', (_, markdown) => {
  expect(workOf(() => expect(renderMarkdown(markdown)).not.toBe(''))).toBeLessThan(5000);
});

test('much emphasis is no tangle', () => {
  const row = '| **a** | *b*, _c_ (**d**) a_b_c 2*3*4 |\n';
  expect(renderMarkdown(`| a | b |\n|-|-|\n${row.repeat(500)}`)).toContain('<strong>d</strong>');
});

test('a long reply that grows costs no more with each word', () => {
  const paragraph = (_: unknown, index: number) => `${index} **bold** with \`code\` and [a link](https://a.org).\n\n`;
  const reply = Array.from({ length: 1000 }, paragraph).join('');
  const whole = workOf(() => renderMarkdown(reply));
  // The quickest of a few, since any of them may have had memory to clear.
  const grown = [1, 2, 3].map((time) => workOf(() => renderMarkdown(`${reply}${'More '.repeat(time)}`)));
  expect(Math.min(...grown)).toBeLessThan(whole / 5);
});

test('a value can be one wiki link', () => {
  expect(parseWikiLinkValue(' [[A|B]] ')).toEqual({ target: 'A', label: 'B' });
  expect(parseWikiLinkValue('x [[A]]')).toBeNull();
});

const text = signal('');
@Component({
  imports: [MarkdownPipe, ProseLinks],
  template: `<div
    cvlProseLinks
    (pageOpened)="opened.push($event)"
    (fragmentLink)="opened.push($event)"
    [innerHTML]="text() | markdown"
  ></div>`,
})
class Host {
  readonly text = text;
  readonly opened: string[] = [];
}

async function click(markdown: string, known: Record<string, string> = {}) {
  text.set(markdown);
  const provide = (token: unknown, useValue: object) => ({ provide: token, useValue });
  const revealed: string[] = [];
  TestBed.configureTestingModule({
    providers: [
      provide(EngineService, {
        resolveLink: (target: string) => known[target] ?? null,
        existingTeamPath: async (paths: string[]) => paths.find((path) => path in known) ?? null,
      }),
      provide(UiStateService, { open: async () => true }),
      provide(NavigationService, {
        classifyTarget: (path: string) => (path.endsWith('.md') ? { kind: 'editor' } : null),
      }),
      provide(BRIDGE, { revealInFinder: async (path: string) => Boolean(revealed.push(path)) }),
    ],
  });
  const fixture = TestBed.createComponent(Host);
  await fixture.whenStable();
  for (const link of fixture.nativeElement.querySelectorAll('a')) link.click();
  await new Promise((resolve) => setTimeout(resolve));
  return { opened: fixture.componentInstance.opened, revealed, toasts: TestBed.inject(ToastService).toasts() };
}

test.each([
  ['[[Plan]]', { Plan: 'Notes/Plan.md' }, ['Notes/Plan.md']],
  ['[a](Notes/My%20Plan.md#Goals)', { 'Notes/My Plan.md': 'Notes/My Plan.md' }, ['Notes/My Plan.md']],
  ['[[a]] [[b]]', { a: 'a.md', b: 'b.md' }, ['b.md']],
  ['[a](#goals)', {}, ['#goals']],
  ['[[Team/Agents/A.md]]', { 'team:Agents/A.md': '' }, ['team:Agents/A.md']],
])('a click in %j', async (markdown, known, opened) => {
  expect((await click(markdown, known)).opened).toEqual(opened);
});

test('a link to nothing says so, and a file without a screen is shown in its folder', async () => {
  const missing = await click('[[Ideas]]');
  expect(missing.toasts[0]?.message).toBe('Nothing named "Ideas" in this workspace yet.');
  TestBed.resetTestingModule();
  expect((await click('[a](team:Templates/x)')).revealed).toEqual(['team:Templates/x']);
});
