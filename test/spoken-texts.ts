import { cdp } from 'vitest/browser';

/** Returns the texts that screen readers were told last, as the browser passes them on. */
export async function spokenTexts(): Promise<string[]> {
  const { frameTree } = await cdp().send('Page.getFrameTree');
  // Vitest runs tests in a frame of the page.
  const frameId = frameTree.childFrames?.[0]?.frame.id;
  const { nodes } = await cdp().send('Accessibility.getFullAXTree', { frameId });
  const textsIn = (ids: string[] = []): string[] =>
    nodes
      .filter(({ nodeId }) => ids.includes(nodeId))
      .flatMap(({ role, name, childIds }) =>
        role?.value === 'StaticText' ? String(name?.value) : textsIn(childIds),
      );
  return nodes
    .filter(({ properties }) => properties?.some(({ name }) => name === 'live'))
    .flatMap(({ childIds }) => textsIn(childIds));
}
