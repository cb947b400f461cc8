import { Checkbox } from 'antd';
import type { ReactNode } from 'react';
import { plannedImages } from '../../../../contract/images/planned-images.ts';
import type { RuleHit } from '../../../../contract/products/forbidden-words.ts';
import { ActionButton } from '../../../kit/actions/index.ts';
import { isBlockingRuleHit } from '../../completion.ts';
import { placeOfWord } from '../../image-words.ts';
import type { Editor } from '../editor.ts';

interface Props {
  text: string;
  /** Settles it. */
  button: string;
  open(): unknown;
  disabled?: boolean;
  children?: ReactNode;
}

/** Something that is missing or forbidden, at the place where the seller looks for it. */
export function OpenPoint({ text, button, open, disabled, children }: Props) {
  return (
    <p className="open-point">
      <span>{text}</span>
      <ActionButton size="small" disabled={disabled} onClick={() => void open()}>
        {button}
      </ActionButton>
      {children}
    </p>
  );
}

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
