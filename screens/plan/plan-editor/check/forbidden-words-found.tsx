import { Checkbox } from 'antd';
import { plannedImages } from '../../../../contract/images/plan-draft.ts';
import type { RuleHit } from '../../../../contract/products/forbidden-words.ts';
import { isBlockingRuleHit, placeOfWord } from '../../forbidden-word-texts.ts';
import type { Editor } from '../editor.ts';
import { OpenPoint } from './open-point-line.tsx';

interface HitProps {
  editor: Editor;
  hits: RuleHit[];
}

/**
 * The words that must not stand in a listing, below the text that they stand in. Before a listing goes to its store by
 * itself, the seller confirms those that mean something else there. In the listing builder, only those that the law forbids
 * are refused.
 */
export function ForbiddenWords({ editor, hits }: HitProps) {
  const { product, job, facts, editable, navigate } = editor;
  const { confirmedHits, record, policy } = facts;
  const { revision: plan_revision = 0 } = record;
  const tick = (id: string, confirmed: boolean) => {
    const others = confirmedHits.filter(known => known !== id);
    product.keepInput({ rule_hits: { plan_revision, ids: confirmed ? [...others, id] : others } });
  };
  return hits.map(hit => {
    const { id, field, label, word } = hit;
    return (
      <OpenPoint
        key={id}
        text={`${placeOfWord(hit, plannedImages(job).images)}里的“${word}”${isBlockingRuleHit(hit) ? '是广告法禁用的词' : '可能违规，不合适就改掉'}`}
        button="去修改"
        open={() => navigate(field === 'images' ? 'plan-images' : 'plan-copy')}
      >
        {policy.auto_task_generation && (
          <Checkbox
            aria-label={`确认保留${label}「${word}」`}
            disabled={!editable}
            checked={confirmedHits.includes(id)}
            onChange={({ target }) => tick(id, target.checked)}
          >
            确认保留
          </Checkbox>
        )}
      </OpenPoint>
    );
  });
}
