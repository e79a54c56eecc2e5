import { TestBed } from '@angular/core/testing';
import type { Persona } from '@corvelane/protocol';
import { AgentAvatarComponent } from './agent-avatar.ts';
import { agentDisplayName, type AgentIdentity, agentIdentity, agentTint } from './agent-identity.ts';

test('an agent that is gone is never shown by its id', () => {
  const personas = [{ id: 'agt_1', name: 'agt_odd', icon: 'compass', color: '#2563eb' }] as Persona[];
  expect(agentIdentity('agt_1', personas)).toMatchObject({ name: 'agt_odd', icon: 'compass' });
  expect(agentIdentity('agt_2', personas).name).toBe('a deleted agent');
  expect(agentIdentity('agt_2', personas, 'Researcher').name).toBe('Researcher');
  expect(['agt_x1', '', 'Writer'].map((name) => agentDisplayName(name, 'agt_2'))).toEqual([
    'A deleted agent',
    'A deleted agent',
    'Writer',
  ]);
});

test('the colour of an id is always the same', () => {
  expect(['abc', ''].map(agentTint)).toEqual(['oklch(0.55 0.13 234)', 'oklch(0.55 0.13 0)']);
});

test.each([
  [{ name: 'Scout', icon: 'no-such-icon' }, 'S'],
  [{ name: '  ' }, '?'],
  [{ name: 'Scout', icon: 'file-text' }, ''],
])('the face of %o', (agent: Omit<AgentIdentity, 'id'>, initial) => {
  const avatar = TestBed.createComponent(AgentAvatarComponent);
  avatar.componentRef.setInput('agent', { id: 'agt_1', ...agent });
  avatar.detectChanges();
  const face = avatar.nativeElement as HTMLElement;
  expect(face.textContent.trim()).toBe(initial);
  expect(face.querySelector('svg') !== null).toBe(initial === '');
  expect(face.getAttribute('aria-label')).toBe(agent.name);
});
