import { cdp } from 'vitest/browser';

/** What screen readers were told last, as the browser hands it to them. */
export async function spokenTexts(): Promise<string[]> {
  const { frameTree } = await cdp().send('Page.getFrameTree');
  // Tests run in a frame.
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
