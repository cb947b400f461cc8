/*
 * Lists the forbidden words found in the plan's texts, each with a button to the place where it
 * can be changed. When tasks are created automatically, each word also gets a checkbox, and the
 * ticked ids are kept as input together with the plan's revision. An adopted plan has nothing left
 * to tick: it gets a plain count of its hits, or nothing.
 */
import { Checkbox } from 'antd';
import type { RuleHit } from '../../../../contract/forbidden-words.ts';
import { Card, RowButton } from '../../../kit/page/index.ts';
import { ToneTag } from '../../../kit/tone-tag.tsx';
import type { Editor } from '../editor.ts';
import { FIELDS, takeWay, type WayOut } from '../where-to-settle.ts';

/**
 * The words that must not stand in a listing. Before a listing goes to its store by itself, the seller confirms those that
 * mean something else in their text. In the listing builder, only those that the law forbids are refused.
 */
export function ForbiddenWords({ editor }: { editor: Editor }) {
  const { product, facts, editable } = editor;
  const { hits, confirmedHits, isAdopted, record, policy } = facts;
  const { revision: plan_revision = 0, adopted_rule_hits } = record;
  if (isAdopted)
    return adopted_rule_hits?.length ? (
      <p className="hint">采用的文案里有 {adopted_rule_hits.length} 处违禁词或违规词。</p>
    ) : null;
  if (hits.length === 0) return null;

  const tick = (id: string, confirmed: boolean) => {
    // Taking the id out first keeps it from standing twice: with a and b confirmed, ticking b
    // again gives a, b, and unticking b leaves a.
    const others = confirmedHits.filter(known => known !== id);
    // The revision goes with the ids, so that a confirmation stays tied to the plan it was given
    // for. A record without a revision counts as 0.
    product.keepInput({ rule_hits: { plan_revision, ids: confirmed ? [...others, id] : others } });
  };
  const isAutomatic = policy.auto_task_generation === true;
  const note = isAutomatic ? `已确认 ${confirmedHits.length}/${hits.length}` : `${hits.length} 处`;
  return (
    <Card title="文案命中违禁词或违规词" note={note}>
      <p className="hint">
        {isAutomatic
          ? '先改掉这些词；确实需要保留时，逐处勾选确认。'
          : '广告法禁用的词必须改掉；其他词请核对，不合适就改掉。'}
      </p>
      <ul id={FIELDS.hits} tabIndex={-1} className="plan-editor-hits">
        {hits.map(({ id, field, kind, label, word, text }) => (
          <li key={id}>
            {isAutomatic && (
              <Checkbox
                aria-label={`确认保留${label}「${word}」`}
                disabled={!editable}
                checked={confirmedHits.includes(id)}
                onChange={({ target }) => tick(id, target.checked)}
              />
            )}
            <ToneTag color={kind === 'illegal' ? 'orange' : 'red'}>
              {kind === 'illegal' ? '违规词' : '禁用词'}
            </ToneTag>
            <span>
              {label}：「{word}」——{text}
            </span>
            <RowButton disabled={!editable} onClick={() => void takeWay(editor, wayToChange(field))}>
              去改掉
            </RowButton>
          </li>
        ))}
      </ul>
    </Card>
  );
}

/**
 * The title is edited in the editor's own contents part. Hits in images or in other texts lead to
 * a page of their own.
 */
function wayToChange(field: RuleHit['field']): WayOut {
  const label = '去改掉';
  if (field === 'title') return { label, part: 'contents', field: FIELDS.title };
  return { label, page: field === 'images' ? 'plan-images' : 'plan-copy' };
}
