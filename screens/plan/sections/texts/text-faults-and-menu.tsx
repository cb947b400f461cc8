/*
 * Offers the steps that the state of a text allows. Reason shows what stands in its way, with
 * buttons that settle it, and MoreSteps puts the rarer steps in a menu. Both work from the same
 * ListingText and render nothing when there is nothing to offer.
 */
import type { MenuProps } from 'antd';
import { RunButton } from '../../../kit/actions/index.ts';
import { RowMenu } from '../../../kit/page/index.ts';
import { wordNotes } from '../../forbidden-word-texts.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { type ListingText, TEXT_NAMES } from './listing-text.ts';
import type { ShownList } from './proposal-lists.ts';
import { propose, restoreProposed, saveText } from './propose-and-save-texts.ts';

interface Props {
  product: OpenProduct;
  text: ListingText;
  editable: boolean;
}

/** What stands in the way of a text, with the steps that settle it. */
export function Reason({ product, text, editable, editing }: Props & { editing?: boolean }) {
  const { skill, state, value, reason, hits, isIncomplete, canStay } = text;
  // The table of the SKUs says it at their rows.
  const words = skill === 'sku_copy' ? [] : wordNotes(hits);
  const isDraft = state === '待采用';
  // That a text can stay isn't enough to show the block: there must be a draft, a reason or a note
  // on words.
  if (!isDraft && !reason && words.length === 0) return null;
  // Adopting a draft means saving its value unchanged, so 采用 and 继续使用 run the same action. While
  // the editor is open this button is left out, because it would save the value of the listing and
  // not what is being typed.
  return (
    <div className="copy-reason">
      <ul>
        {isDraft && <li>这段文字来自商品资料，还没有采用。</li>}
        {[reason, ...words].filter(Boolean).map(note => (
          <li key={note}>{note}</li>
        ))}
      </ul>
      {reason && !isIncomplete && (
        <RunButton size="small" disabled={!editable} run={() => propose(product, text)}>
          重新生成
        </RunButton>
      )}
      {(isDraft || canStay) && !editing && (
        <RunButton size="small" disabled={!editable} run={() => saveText(product, skill, value)}>
          {isDraft ? '采用' : '继续使用'}
        </RunButton>
      )}
    </div>
  );
}

interface MoreProps extends Props {
  list: ShownList;
  /** What else the menu offers. */
  others?: { key: string; label: string; choose(): void }[];
}

/** What is rare. There is no menu while it would be empty. */
export function MoreSteps({ product, text, editable, list, others = [] }: MoreProps) {
  const { skill, proposals, restorable } = text;
  const items: MenuProps['items'] = others.map(({ key, label }) => ({ key, label }));
  if (proposals.options.length > 0 && !list.open)
    items.push({ key: 'proposals', label: `查看候选（${proposals.options.length} 条）` });
  if (restorable) items.push({ key: 'restore', label: '恢复推荐文案', disabled: !editable });
  if (items.length === 0) return null;
  // The two built-in keys are checked first, so an entry in others must not use "restore" or
  // "proposals" as its key.
  const choose = (chosen: string) => {
    if (chosen === 'restore') void restoreProposed(product, skill);
    else if (chosen === 'proposals') list.setOpen(true);
    else others.find(({ key }) => key === chosen)?.choose();
  };
  return <RowMenu name={TEXT_NAMES[skill]} menu={{ items, onClick: ({ key }) => choose(key) }} />;
}
