/*
 * Lets the seller read, correct and confirm what the photos tell about the product's look. Both
 * texts come from lookOf on the state passed in, and each edit goes back through the intake's
 * writeLook, which brings a new state. The confirmation is no flag but a comparison of texts, so
 * an edit that changes the look's text takes away both the tick and the fold's note without
 * further code.
 */
import { Checkbox, Input } from 'antd';
import { useId } from 'react';
import { useTypedText } from '../../../kit/typed-text.ts';
import type { Fold } from '../folds.tsx';
import { lookText } from './for-creation.ts';
import type { IntakePhotos, PhotosState } from './index.ts';
import { inOneLine, lookOf, type ProductLook, reasonWithoutLook, splitRelations } from './product-look.ts';

interface Props {
  intake: IntakePhotos;
  /**
   * Handed down by the section, so that the fold and the tiles are drawn from the same snapshot.
   */
  state: PhotosState;
  disabled: boolean;
}

/** What the photos tell about the product. */
export function lookFold(props: Props): Fold {
  const { receipt, writtenLook, confirmedLook } = props.state;
  const { appearance, relations } = lookOf(props.state);
  const isKnown = appearance !== '' || relations.length > 0;
  // The seller's writing counts first: when they have emptied both texts, the note still says that
  // they changed them, not that nothing was found.
  const found = writtenLook ? '已修改' : isKnown ? '已按照片填写' : '没有读出';
  return {
    title: '商品外观与大小关系',
    note: receipt ? (confirmedLook === lookText(props.state) ? '已核对' : found) : undefined,
    content: <LookFields {...props} />,
  };
}

/** For the seller to correct. Their own words stay. */
function LookFields({ intake, state, disabled }: Props) {
  const { receipt, confirmedLook } = state;
  const id = useId();
  const look = lookOf(state);
  // The written look replaces the recognised one as a whole, so the field that wasn't edited has
  // to be sent along.
  const write = (part: Partial<ProductLook>) => intake.writeLook({ ...look, ...part });
  const appearance = useTypedText({
    value: inOneLine(look.appearance),
    send: text => write({ appearance: text.trim() }),
    sentence: true,
  });
  // The list is edited as one text: "a", "" and "b" show as "a、b", and splitRelations makes a list
  // of it again.
  const relations = useTypedText({
    value: look.relations.map(inOneLine).filter(Boolean).join('、'),
    send: text => write({ relations: splitRelations(text) }),
    sentence: true,
  });
  // Until there is a receipt, the texts and the checkbox stay closed.
  const isClosed = disabled || !receipt;
  const reason = reasonWithoutLook(receipt, look);
  return (
    <div className="photo-look">
      <label htmlFor={`${id}-appearance`}>商品外观</label>
      <label htmlFor={`${id}-relations`}>照片里的大小关系</label>
      <Input.TextArea
        id={`${id}-appearance`}
        rows={3}
        disabled={isClosed}
        placeholder={
          receipt ? '没识别出外观，可以手动补一句，例如：透明、长方形、带白色盖子' : '识别后显示在这里'
        }
        {...appearance}
      />
      <Input.TextArea
        id={`${id}-relations`}
        rows={3}
        disabled={isClosed}
        placeholder={receipt ? '例如：三只深浅不同的盒子' : '识别后显示在这里'}
        {...relations}
      />
      <Checkbox
        disabled={isClosed}
        checked={confirmedLook === lookText(state)}
        onChange={({ target }) => intake.confirmLook(target.checked)}
      >
        外观已核对
      </Checkbox>
      {reason && (
        <details>
          <summary>查看识别说明</summary>
          {reason}
        </details>
      )}
    </div>
  );
}
