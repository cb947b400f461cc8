/*
 * Draws a table in which the title and subtitle of each slot can be typed, with a remark at the
 * end of the row. The inputs show what textsOn finds in the shared state and report through
 * own.typeCopy, so the table keeps no text of its own. The remark is worked out from the same
 * texts and follows the typing.
 */
import { Input } from 'antd';
import type { OneclickSlot } from '../../../../contract/images/oneclick-set.ts';
import type { SetProps } from './open-sets.ts';
import { textsOn } from './set-phases.ts';
import type { TypedCopy } from './set-state.ts';

/**
 * The keys must match those of TypedCopy and BEST_LENGTHS. Their order sets the columns of both
 * the head and the rows.
 */
const FIELDS = { title: '标题', subtitle: '副标题' } as const;
/** In characters. Such texts look best on an image, but the seller may write others. */
const BEST_LENGTHS = { title: [4, 6], subtitle: [5, 8] } as const;

/** The texts on all ten images, as long as none was made. What the seller has typed stays, whatever is answered. */
export function Texts({ own, state, set }: SetProps) {
  return (
    <table className="plain-table oneclick-texts">
      <thead>
        <tr>
          <th>第几张</th>
          {Object.values(FIELDS).map(name => (
            <th key={name}>{name}</th>
          ))}
          <th>图中标签</th>
        </tr>
      </thead>
      <tbody>
        {set.slots.map(slot => (
          <tr key={slot.id}>
            <td>{slot.order}</td>
            {(Object.keys(FIELDS) as (keyof TypedCopy)[]).map(field => (
              <td key={field}>
                <Input
                  size="small"
                  aria-label={`第 ${slot.order} 张的${FIELDS[field]}`}
                  value={textsOn(slot, state)[field]}
                  disabled={state.doing !== undefined}
                  onChange={({ target }) => own.typeCopy(slot.id, { [field]: target.value })}
                />
              </td>
            ))}
            <td>{remarkOn(slot, textsOn(slot, state))}</td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}

function remarkOn({ state, blocking_reason, labels }: OneclickSlot, texts: TypedCopy) {
  if (state === 'blocked')
    return <span className="oneclick-warning">不制作{blocking_reason && `：${blocking_reason}`}</span>;
  const advice = (Object.keys(FIELDS) as (keyof TypedCopy)[]).flatMap(field => {
    const [least, most] = BEST_LENGTHS[field];
    // Array.from counts code points, so an emoji made of a surrogate pair is one character, not
    // two. The title “加厚” has 2, fewer than 4, and gets the advice “标题宜 4 至 6 个字”.
    const { length } = Array.from((texts[field] ?? '').trim());
    return length < least || length > most ? `${FIELDS[field]}宜 ${least} 至 ${most} 个字` : [];
  });
  // Without labels the joined text is empty and is filtered out, so no separator is left in front
  // of the advice.
  return [labels.map(({ text }) => text).join('、'), ...advice].filter(Boolean).join(' · ') || '未提供';
}
