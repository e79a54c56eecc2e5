import { askChoice, openOutside, type AppWindow } from '@corvelane/desktop';

/**
 * Opens in the person's browser what an artifact or a plugin's view asks for: with their yes, and one at a time. Whatever
 * else it asks for meanwhile is dropped.
 */
export function onePlaceAtATime(
  window: AppWindow,
  allowed: (address: string) => string | null,
  ask = askChoice,
  open = openOutside,
): (address: string) => void {
  let isAsking = false;
  const follow = async (address: string): Promise<void> => {
    const answer = await ask({
      title: 'Corvelane',
      text: `Allow this artifact to reach ${URL.parse(address)?.host || address}?`,
      detail: `${address}\n\nA host it reaches can receive anything it reads.`,
      buttons: ['Allow', 'Don’t allow'],
      usual: 1,
      escape: 1,
      over: window,
    });
    if (answer === 0) await open(address);
  };
  return (asked) => {
    const address = isAsking ? null : allowed(asked);
    if (address === null) return;
    isAsking = true;
    follow(address)
      .catch((error: unknown) => console.error('a link of an artifact could not be followed', error))
      .finally(() => (isAsking = false));
  };
}
