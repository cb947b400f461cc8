/*
 * Shows the category of an offer and lets the seller change it in two ways: by picking a
 * recommended path, or by going down three levels one after the other. Both end in `choose`, which
 * passes the whole path to `offer.change`. `Category` holds the names chosen so far, while `Steps`
 * reads the options below them and hands back a longer list. A path is saved only when it is
 * complete, so going back halfway leaves the old one in place.
 */
import { Radio } from 'antd';
import { memo, useId, useState } from 'react';
import type { CategoryRecommendation } from '../../../contract/sourcing/preview.ts';
import { changeAround } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { FailedNotice, RowButton } from '../../kit/page/index.ts';
import { READ_LIMIT } from '../../kit/time-limit.ts';
import { useAnswer } from '../../kit/use-answer.ts';
import type { OpenOffer } from '../open-offer.ts';
import { useChoice } from './use-choice.ts';

const MOST_RECOMMENDED = 3;
const LEVELS = ['一级', '二级', '三级'];

interface Props {
  offer: OpenOffer;
  /** Empty while none is chosen. */
  path: string;
  recommendations: CategoryRecommendation[];
  editable: boolean;
}

/** One of the recommended categories, or else one that is chosen level by level. */
export const Category = memo(function Category({ offer, path: saved, recommendations, editable }: Props) {
  const caption = useId();
  const [path, choose] = useChoice(saved, category_path => offer.change({ category_path }));
  // Further recommendations are not shown. If the saved path is one of them, it gets a radio of
  // its own through `isOther`.
  const recommended = recommendations.slice(0, MOST_RECOMMENDED);
  // Null means that no choice by levels was begun, an empty list that it starts at the first
  // level. Without a saved path, null is treated as an empty list too, so an editable offer goes
  // straight to the steps.
  const [started, setNames] = useState<string[] | null>(null);
  /** Of the levels that are chosen so far. Null while the whole path is shown. */
  const names = started ?? (path ? null : []);

  // With two names the list is kept and `Steps` asks for the third. With three, the steps close
  // and the names are joined to one path, such as `A → B → C`. The separator has to match that of
  // the recommended paths, or `isOther` would take the same category for another one.
  function take(next: string[]): void {
    setNames(next.length < LEVELS.length ? next : null);
    if (next.length === LEVELS.length) void choose(next.join(' → '));
  }

  // Without its own radio, a path chosen by levels would leave the group with nothing selected.
  const isOther = !recommended.some(other => other.path === path);
  return (
    <section className="offer-category" aria-labelledby={caption}>
      <header>
        <h3 id={caption}>类目</h3>
        {editable && (names === null || names.length > 0) && (
          <RowButton onClick={({ currentTarget }) => changeAround(currentTarget, () => setNames([]))}>
            {names || recommended.length === 0 ? '重新选择' : '选择其他类目'}
          </RowButton>
        )}
        {path && names?.length === 0 && (
          <RowButton onClick={({ currentTarget }) => changeAround(currentTarget, () => setNames(null))}>
            返回
          </RowButton>
        )}
      </header>
      {names && editable ? (
        <Steps names={names} take={take} />
      ) : recommended.length === 0 ? (
        <p>{path}</p>
      ) : (
        <Radio.Group value={path} disabled={!editable} onChange={({ target }) => void choose(target.value)}>
          {isOther && <Radio value={path}>{path}</Radio>}
          {recommended.map(({ path, note }) => (
            <Radio key={path} value={path}>
              {path} {note && <small>{note}</small>}
            </Radio>
          ))}
        </Radio.Group>
      )}
    </section>
  );
});

/**
 * `names` has at most two entries here, because `take` closes the steps at the third. So
 * `LEVELS[names.length]` exists.
 */
function Steps({ names, take }: { names: string[]; take(names: string[]): void }) {
  // The key changes with each chosen name, which tells one level's answer from another's. As JSON,
  // it also keeps the borders between names, which plain joining could blur.
  const { content, failure, reading, read } = useAnswer(JSON.stringify(names), () =>
    invokeInBackground('builder.category_options', { parents: names }, READ_LIMIT),
  );
  return (
    <>
      <p>
        {names.map(name => (
          <span key={name}>
            <b>{name}</b> →{' '}
          </span>
        ))}
        <span className="offer-gap">请选择{LEVELS[names.length]}类目</span>
      </p>
      {failure && (
        <FailedNotice
          inForm
          retryText="重试"
          title="没能读到类目"
          reason={failure}
          reading={reading}
          retry={read}
        />
      )}
      <div className="offer-values" data-marked>
        {content?.map(name => (
          <button
            key={name}
            type="button"
            onClick={({ currentTarget }) => changeAround(currentTarget, () => take([...names, name]))}
          >
            {name}
          </button>
        ))}
      </div>
    </>
  );
}
