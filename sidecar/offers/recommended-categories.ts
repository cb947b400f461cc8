import type { CategoryRecommendation } from '../../contract/sourcing/preview.ts';
import type { Kind } from '../database.ts';
import { likeliestCategories } from '../drafts/likeliest-categories.ts';
import type { Answers } from '../sidecar.ts';

export const recommendationCommands = {
  /** What the seller has chosen for such offers counts most. */
  'builder.category_recommend': ({ title, source_category }, { categories, records }) => {
    const chosen = records.read(CHOICES, source_category);
    // The last level may be finer than any category of the marketplace.
    const levels = source_category.split(/[→>]/).toReversed();
    const named = (text: string, kind: string, note: string) =>
      likeliestCategories(text, categories)
        .filter(path => isNamed(path.at(-1) ?? '', text, kind))
        .map(path => ({ path: path.join(' → '), note }));
    const found = [
      ...(chosen ? [{ path: chosen, note: '上次选过' }] : []),
      ...named(title, levels[0] ?? '', '按标题'),
      ...levels.flatMap(level => named(level, level, '按货源类目')),
    ];
    const distinct = new Map(found.toReversed().map(one => [one.path, one]));
    return found.filter(one => distinct.get(one.path) === one).slice(0, MOST);
  },
  'sourcing1688.category_preference_save': ({ source_category, selected_path }, { records }) => {
    records.write(CHOICES, source_category, selected_path);
  },
} satisfies Answers;

/** The category that the seller has last chosen, by the one that the wholesale market has. */
const CHOICES: Kind<CategoryRecommendation['path']> = { name: 'sourcing_categories' };

const MOST = 3;

/**
 * The first recommendation is taken over unless the seller chooses another one, so likeness isn't enough: earphones (“耳机”)
 * are no drinking fountain (“饮水机”). A title also names other things, so it has to agree with what the wholesale market says.
 */
function isNamed(category: string, text: string, kind: string): boolean {
  const name = category.toLowerCase().replace(/(?<=.)子$/, '');
  const isSuch = kind === '' || kind.toLowerCase().includes(name.at(-1) ?? '');
  return isSuch && text.toLowerCase().includes(name);
}
