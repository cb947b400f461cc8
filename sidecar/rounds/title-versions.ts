/*
 * Carries a link's title through its states: waiting to be written, switched to an earlier
 * version, or typed and kept aside until adopted. The functions build new objects instead of
 * changing the link in place, and leave it to the caller to save the result. Switching and
 * adopting both end in withTitle, which completes the title, while beginTitle only marks it as
 * waiting.
 */
import { typedTitle } from '../../contract/listings/emoji-and-length.ts';
import { requiredText } from '../../contract/payload.ts';
import type { TitleWork } from '../../contract/rounds/actions.ts';
import type { TitleVersion } from '../../contract/rounds/state.ts';
import { messageOf } from '../../platform/failure.ts';
import { refuse } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { begin, type StoredLink } from './records.ts';

export function workOnTitle(link: StoredLink, content: TitleWork): StoredLink {
  switch (content.operation) {
    case 'regenerate':
      return beginTitle(link);
    // A title costs nothing by itself, so one that is missing is simply written again.
    case 'query_origin':
      return link.title.status.status === 'completed' ? link : beginTitle(link);
    case 'switch': {
      const version = link.title.versions.find(({ version_id }) => version_id === content.version_id);
      if (!version) throw refuse('这个标题已不在历史版本里', 'not_found');
      return { ...link, title: withTitle(link.title, version) };
    }
    default:
      throw refuse('不支持的标题操作', 'invalid_payload');
  }
}

/** The title is written when its turn comes. The one before stays until then. */
export function beginTitle(link: StoredLink): StoredLink {
  const title = { ...link.title, status: { status: 'waiting', error: '' } as const };
  // The title comes after the spread, so the waiting status wins over the title that begin hands
  // back.
  return { ...begin(link, ['title']), title };
}

/**
 * A known version isn't added twice: going back to A in [A, B, C] leaves the list as it is, while
 * a new D makes it [A, B, C, D].
 */
export function withTitle(title: StoredLink['title'], version: TitleVersion): StoredLink['title'] {
  const { version_id, text } = version;
  const isKnown = title.versions.some(known => known.version_id === version_id);
  const { is_outdated: _, ...current } = title;
  return {
    ...current,
    versions: isKnown ? title.versions : [...title.versions, version],
    current_title: text,
    current_version_id: version_id,
    status: { status: 'completed', error: '' },
  };
}

/** What the seller has typed waits until they adopt it. */
export function decideOnTitle(
  link: StoredLink,
  content: { operation: 'stage' | 'save_and_adopt' | 'discard'; title?: string },
  { records }: Sidecar,
): StoredLink {
  // Each case starts without the staged text, so discarding needs no more than this.
  const { staged, ...title } = link.title;
  switch (content.operation) {
    case 'stage': {
      const text = requiredText({ title: checked(requiredText(content, 'title')).trim() }, 'title');
      // Typing the current title again stages nothing, and drops what was staged before.
      return { ...link, title: text === title.current_title ? title : { ...title, staged: text } };
    }
    case 'discard':
      return { ...link, title };
    case 'save_and_adopt': {
      if (staged === undefined) return link;
      const version = { version_id: records.nextId('title-'), text: staged, analysis: null };
      return { ...link, title: withTitle(title, version) };
    }
    default:
      throw refuse('不支持的标题操作', 'invalid_payload');
  }
}

/**
 * Whatever typedTitle throws becomes a refusal that carries its message.
 */
function checked(title: string): string {
  try {
    return typedTitle(title);
  } catch (error) {
    throw refuse(messageOf(error), 'invalid_title');
  }
}
