/*
 * Lets the seller correct a recognised result and hands the corrected values over on confirmation.
 * They start as `valuesOf(receipt)` in a store that every field changes and the panel is redrawn
 * from. With the first change the store goes into the page state under the ids of the result,
 * where a later mount finds it. Confirming first takes over open typing, then looks for a refused
 * value, and only then calls `onConfirm`.
 */
import { Alert, Input } from 'antd';
import { useId, useState, useSyncExternalStore } from 'react';
import type { RecognizedIntake } from '../../../../../contract/products/photo-recognition.ts';
import { isMainPhoto } from '../../../../../contract/products/photos.ts';
import { ActionButton } from '../../../../kit/actions/index.ts';
import { followedState } from '../../../../kit/followed-state.ts';
import { useModelPrice } from '../../../../kit/page/index.ts';
import { readPageState, writePageState } from '../../../../kit/page-state.ts';
import { useTypedText } from '../../../../kit/typed-text.ts';
import { isTypingTaken } from '../../../../kit/unsaved-texts.ts';
import type { PlannedJob } from '../../../open-product/index.ts';
import { ImageStep, SuiteBar } from '../../suite-bar.tsx';
import {
  type IntakeValues,
  RELATION_END,
  refusedValue,
  splitRelations,
  valuesOf,
  withRole,
  withValue,
} from './intake-values.ts';
import { RecognizedPhotos } from './photos.tsx';
import { fieldId, SkuRows } from './sku-rows.tsx';
import './facts.css';

interface Props {
  job: PlannedJob;
  receipt: RecognizedIntake;
  busy: boolean;
  /** A part wasn't recognised. */
  retryRequired?: boolean;
  /** The seller gets to see the texts before the images are made. */
  showsTexts?: boolean;
  onRetry(): void;
  onCancel(): void;
  /**
   * Gets values of which none is refused, though some may be empty.
   */
  onConfirm(values: IntakeValues): void;
}

/**
 * Undefined as long as nothing was corrected for this result.
 */
type Corrected = ReturnType<typeof followedState<IntakeValues>> | undefined;

/** What the photos show and what the SKUs are, for the seller to correct and confirm. The images are made from it. */
export function OneClickIntakePanel(props: Props) {
  const { request_id, request_digest } = props.receipt;
  // Another result begins with what was recognised then.
  const place = `oneclick.facts:${request_id}:${request_digest}`;
  // The key mounts `Facts` anew for another result. Without it, `useState` would keep the store of
  // the earlier one.
  return <Facts key={place} place={place} {...props} />;
}

function Facts({
  place,
  job,
  receipt,
  busy,
  retryRequired = false,
  showsTexts = true,
  ...on
}: Props & { place: string }) {
  // What the seller has corrected is still there when they confirm it another time.
  const [corrected] = useState(() => (readPageState(place) as Corrected) ?? followedState(valuesOf(receipt)));
  const values = useSyncExternalStore(corrected.subscribe, corrected.state);
  const { images, rows, appearance, relations } = values;
  const id = useId();
  // The store itself is kept, not a copy, so the next mount goes on with the same object. A result
  // nobody has corrected is never written.
  const change = (part: Partial<IntakeValues>) => {
    corrected.change(part);
    writePageState(place, corrected);
  };
  const confirm = () => {
    if (!isTypingTaken()) return;
    // The click may have ended the typing in a field only now.
    const current = corrected.state();
    // Read from the store because `values` is from the last drawing and may lack what was taken
    // over just now. With a quantity of 1.5 in the first row, the focus goes to
    // `facts-0-source_quantity` and nothing is confirmed. An empty value doesn't count as refused.
    const refused = refusedValue(current.rows);
    if (refused) document.getElementById(fieldId(refused.row, refused.field))?.focus();
    else on.onConfirm(current);
  };
  const look = useTypedText({
    value: appearance,
    send: appearance => change({ appearance }),
    sentence: true,
  });
  // Enter begins another line there.
  const { onKeyDown: _, ...sizes } = useTypedText({
    value: relations.join(RELATION_END),
    // The list is one text in the field and is split again when taken over: “大盒更宽；一样高” becomes two
    // relations, and empty pieces are dropped.
    send: text => change({ relations: splitRelations(text) }),
    sentence: true,
  });
  // Goes by the values as drawn. An empty string means that nothing is missing.
  const missing = missingFact(values);
  return (
    <>
      <div className="facts">
        <header>
          <h3>确认资料</h3>
          <span className="hint">图片按这些资料制作，请改正认错的地方。</span>
        </header>
        {retryRequired && <RetryNotice receipt={receipt} busy={busy} retry={on.onRetry} />}
        <RecognizedPhotos
          job={job}
          photos={images}
          previews={receipt.previews}
          disabled={busy}
          setRole={(ref_key, role) => change({ images: withRole(images, ref_key, role) })}
        />
        <div className="facts-look">
          <label htmlFor={`${id}-look`}>外观</label>
          <label htmlFor={`${id}-sizes`}>照片里的大小关系</label>
          <Input.TextArea
            id={`${id}-look`}
            autoSize={{ minRows: 1, maxRows: 4 }}
            placeholder="例如：透明盒身，蓝色盖子"
            disabled={busy}
            {...look}
            onKeyDown={event => {
              // This handler stands after the spread and so replaces the one in `look`, which has
              // to be called by hand. Enter then adds no line break, except while an input method
              // is composing, where the key belongs to the choice of characters.
              look.onKeyDown(event);
              if (event.key === 'Enter' && !event.nativeEvent.isComposing) event.preventDefault();
            }}
          />
          <Input.TextArea
            id={`${id}-sizes`}
            rows={2}
            placeholder="例如：大盒比小盒宽；两个盒子一样高"
            disabled={busy}
            {...sizes}
          />
        </div>
        <SkuRows
          skus={job.form.skus ?? []}
          rows={rows}
          disabled={busy}
          // Several fields can be taken over with one click.
          enter={(row, field, value) =>
            change({ rows: withValue(corrected.state().rows, row, field, value) })
          }
        />
      </div>
      <SuiteBar
        text={missing}
        hint={
          missing ? undefined : `接着写图片文案，${showsTexts ? '出图前再让你确认文字' : '写好就开始出图'}。`
        }
        isMissing={missing !== ''}
      >
        <ActionButton disabled={busy} onClick={() => on.onCancel()}>
          稍后再确认
        </ActionButton>
        <ImageStep loading={busy} onClick={confirm}>
          全部确认，开始生成
        </ImageStep>
      </SuiteBar>
    </>
  );
}

/** What the images can't be made without. The seller can confirm the rest all the same. */
function missingFact({ images, appearance, rows }: IntakeValues): string {
  // Only the first gap is named, in this order: main photo, appearance, SKUs. Once it is filled,
  // the next one shows.
  if (!images.some(isMainPhoto)) return '还没有主照片。请把一张照片设为“主照片”。';
  // Spaces alone count as no description.
  if (!appearance.trim()) return '还没有外观描述。请在“外观”里写一句。';
  return rows.length === 0 ? '还没有SKU。请先在“基础资料”中添加。' : '';
}

function RetryNotice({ receipt, busy, retry }: Pick<Props, 'receipt' | 'busy'> & { retry(): void }) {
  // A single photo with an error decides the wording, even if the texts failed as well. Without
  // one, the notice speaks of the texts.
  const [title, other] = receipt.images.some(({ error }) => error)
    ? ['有照片没有识别成功', '自己选用途']
    : ['文字资料没有识别成功', '自己填写'];
  return (
    <Alert
      className="alert-line"
      type="warning"
      showIcon
      title={title}
      description={`可以重新识别，也可以${other}。`}
      action={
        <ActionButton size="small" title={`${useModelPrice()}。`} disabled={busy} onClick={() => retry()}>
          重新识别
        </ActionButton>
      }
    />
  );
}
