import type { CategoryRecommendation } from '../../contract/sourcing-preview.ts';
import type { Kind } from '../database.ts';
import { likeliestCategories } from '../drafts/likeliest-categories.ts';
import type { Answers } from '../sidecar.ts';

export const recommendationCommands = {
  /** What the seller has chosen for such offers counts most. */
  'builder.category_recommend': ({ title, source_category }, { categories, records }) => {
    const chosen = records.read(CHOICES, source_category);
    const levels = source_category.split(/[→>]/);
    const found = [
      ...(chosen ? [{ path: chosen, note: '上次选过' }] : []),
      ...likeliestCategories(title, categories).map(path => ({ path: path.join(' → '), note: '按标题' })),
      ...likeliestCategories(levels.at(-1) ?? '', categories).map(path => ({
        path: path.join(' → '),
        note: '按货源类目',
      })),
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
