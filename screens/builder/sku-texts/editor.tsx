/*
 * Holds the texts editor for one product together: it fills in what the page left out, creates the
 * editing object, and shows the four sections that work with it. The editing object keeps the
 * entries, the running request and the preview outside React, and this component subscribes to it.
 * Sections receive that state and call the editing object, whose next state renders them again.
 * New props reach it through `follow` only.
 */
import { memo, useContext, useLayoutEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import { originalValues } from '../../../contract/skus/original-texts.ts';
import type { SkuDimension } from '../../../contract/skus/texts.ts';
import { ClosedReasonContext } from '../../kit/actions/index.ts';
import { AddedWords } from './added-words.tsx';
import { createSkuCopyEditing, type Surroundings } from './editing.ts';
import { OriginalTexts } from './original-texts.tsx';
import { Preview } from './preview.tsx';
import { Replacement } from './replacement.tsx';
import './sku-texts.css';

type Optional =
  | 'selected'
  | 'defaultDimensions'
  | 'defaultPosition'
  | 'candidateCount'
  | 'explicitAdoption'
  | 'onDraftChange';

interface Props extends Omit<Surroundings, Optional>, Partial<Pick<Surroundings, Optional>> {
  disabled?: boolean;
}

/**
 * These stand outside the component so that a default is the same array in every render.
 */
const NONE: readonly string[] = [];
const FIRST: readonly SkuDimension[] = ['value1'];

/**
 * Changes the texts of a product's SKUs: what they say now, words to put around them, and a search with replacement. It
 * belongs to one product: for another one, the page shows a new editor.
 */
export const SkuCopyEditor = memo(({ disabled = false, ...given }: Props) => {
  // What the page gives is spread last and wins over the defaults. A property that is passed as
  // undefined wins too, so it has to be left out to get its default. `onDraftChange` has no
  // default, because its absence is itself read below.
  const page: Surroundings = {
    selected: NONE,
    defaultDimensions: FIRST,
    defaultPosition: 'both',
    candidateCount: 3,
    explicitAdoption: false,
    ...given,
  };
  const { job, form, selected, explicitAdoption } = page;
  // The initializer runs when the editor mounts, so `page` counts here with its first values only.
  const [editing] = useState(() => createSkuCopyEditing(page));
  // Without a dependency list, this runs after every commit and before the browser paints.
  // Handlers that the seller can reach then work with the newest form, ticks and callbacks.
  useLayoutEffect(() => editing.follow(page));
  const state = useSyncExternalStore(editing.subscribe, editing.state);
  const { preparation } = job;
  const originals = useMemo(() => originalValues(preparation, form), [preparation, form]);
  const product = { form, originals, selected };
  // `disabled` comes from the page, while `closed` is also true as long as any request runs. Both
  // are handed on, since some controls must stay usable during a request.
  const closed = disabled || state.running !== null;

  const previewButton = useRef<HTMLButtonElement>(null);
  // The outer reason is read so that it can be passed on when nothing runs. The provider below
  // would otherwise hide it.
  const closedReason = useContext(ClosedReasonContext);

  return (
    <ClosedReasonContext value={state.running ? `${state.running.label}，请稍候` : closedReason}>
      <div className="sku-copy">
        <AddedWords
          previewButton={previewButton}
          preparation={preparation}
          product={product}
          state={state}
          editing={editing}
          disabled={disabled}
          closed={closed}
        />
        <Replacement state={state} editing={editing} closed={closed} ticked={selected.length} />
        <OriginalTexts preparation={preparation} form={form} />
        <Preview
          preview={state.preview}
          job={job}
          form={form}
          // In this mode, the page changes the product with every edit.
          keepsCurrent={page.onDraftChange !== undefined}
          closed={closed}
          opener={previewButton}
          applying={state.running?.work === 'apply'}
          okText={explicitAdoption ? '放入待采用' : '使用'}
          editing={editing}
        />
      </div>
    </ClosedReasonContext>
  );
});
