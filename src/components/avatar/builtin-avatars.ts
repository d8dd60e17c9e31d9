import { ANIMALS_ART } from './art/animals';
import { CLAY_ART } from './art/clay';
import { MOOD_ART } from './art/mood';
import { MORVY_ART } from './art/morvy';
import { SPROUT_ART } from './art/sprout';
import { THUMB_ART } from './art/thumb';

export interface BuiltinAvatarEntry {
  id: string;
  /** The slug of the avatar's set. */
  group: string;
  /** A complete SVG document, 82 by 82, with a background that fills it. */
  xml: string;
}

export interface AvatarGroup {
  slug: string;
  title: string;
  items: readonly BuiltinAvatarEntry[];
}

const group = (slug: string, title: string, art: readonly string[]): AvatarGroup => ({
  slug,
  title,
  items: art.map((xml, index) => ({
    id: `${slug}-${String(index + 1).padStart(2, '0')}`,
    group: slug,
    xml,
  })),
});

/**
 * Only ever change the drawings, never the number or order of the sets and their avatars. Contacts
 * send each other the ids, which contain an avatar's place in its set. For a person who has chosen
 * none, the avatar is computed from the total number.
 */
export const AVATAR_GROUPS: readonly AvatarGroup[] = [
  group('animals', '小动物们', ANIMALS_ART),
  group('mood', '情绪', MOOD_ART),
  group('clay', '黏土', CLAY_ART),
  group('sprout', '芽苗菜', SPROUT_ART),
  group('thumb', '拇指', THUMB_ART),
  group('morvy', '墨维', MORVY_ART),
];

export const BUILTIN_AVATARS: readonly BuiltinAvatarEntry[] = AVATAR_GROUPS.flatMap(
  ({ items }) => items,
);

export const builtinAvatarById = (id: string): BuiltinAvatarEntry | undefined =>
  BUILTIN_AVATARS.find((entry) => entry.id === id);
