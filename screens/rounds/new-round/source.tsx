/*
 * Shows the seller the product that links are made from, and whether they can be made yet. The
 * section shows the product, a failure with a retry, or a loading text, depending on what the
 * state holds. Once there is a source it is handed down with the choice, and the block under the
 * facts judges it: first what is lacking, then how the extraction of selling points stands.
 * Reading and extracting again go through `choice`; the components here only keep whether the
 * facts are unfolded and whether a photo is broken.
 */
import { Alert } from 'antd';
import { useState } from 'react';
import { MOST_SELLING_POINTS } from '../../../contract/limits.ts';
import { amountText } from '../../../contract/money.ts';
import type { RoundSource } from '../../../contract/rounds/source.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { localImageUrl } from '../../kit/local-image.ts';
import { FailedState, LoadingState } from '../../kit/page/index.ts';
import { StatusTag } from '../../kit/state-colors.tsx';
import type { ChoiceProps } from './round-choice.ts';

/** In a lower window, the seller unfolds the facts of the product. */
const HIGH_WINDOW = 800;

/** The product from which the links are made. It can only be read here. */
export function Source({ choice, state }: ChoiceProps) {
  // The source is looked at first, so a product that is there stays on screen even when
  // `sourceFailure` is set too.
  const { source, sourceFailure } = state;
  return (
    <section className="round-source">
      <h3>源商品</h3>
      {source ? (
        <Product choice={choice} state={state} source={source} />
      ) : sourceFailure ? (
        <FailedState title="没能读到商品资料" reason={sourceFailure} retry={choice.readSource} />
      ) : (
        <LoadingState text="正在读取商品资料…" />
      )}
    </section>
  );
}

function Product({ choice, state, source }: ChoiceProps & { source: RoundSource }) {
  const { title, product_code, description, selling_points, images, skus } = source;
  // The height is taken once, on the first render. `open` therefore keeps the same value
  // afterwards, and a later render or a resized window doesn't undo what the seller has folded. A
  // window of exactly 800 starts folded.
  const [isOpen] = useState(window.innerHeight > HIGH_WINDOW);
  return (
    <>
      <p>
        {title || '商品标题待读取'} <small>{product_code}</small>
      </p>
      {images.length > 0 && (
        <div className="round-photos">
          {images.map((path, index) => (
            <Photo key={path} path={path} name={`商品图 ${index + 1}`} />
          ))}
        </div>
      )}
      <details open={isOpen}>
        <summary>商品资料（只读）</summary>
        <dl>
          <dt>商品标题</dt>
          <dd>{title || '没有标题'}</dd>
          <dt>商品描述</dt>
          <dd className="round-long">{description || '没有描述'}</dd>
          <dt>自动采用卖点（最多{MOST_SELLING_POINTS}条）</dt>
          <dd>
            {selling_points.join('；') || (
              <span className="hint">未提取到卖点，标题只使用原标题关键词组。</span>
            )}
          </dd>
          <dt>SKU</dt>
          <dd className="round-long">
            {skus.length > 0 ? skus.map(sku => <span key={sku.id}>{skuText(sku)}</span>) : '没有SKU'}
          </dd>
        </dl>
      </details>
      <Readiness choice={choice} state={state} source={source} />
    </>
  );
}

/**
 * Each photo keeps its own broken mark, so one bad file doesn't hide the others. The mark stays as
 * long as the photo is mounted; as the list uses the path as key, another path starts without it.
 */
function Photo({ path, name }: { path: string; name: string }) {
  const [isBroken, setBroken] = useState(false);
  if (isBroken) return <span className="round-photo">无法显示</span>;
  return <img className="round-photo" src={localImageUrl(path)} alt={name} onError={() => setBroken(true)} />;
}

/** The stores are only named when they don't all have the same price and stock. */
function skuText({ id, code, value1, value2, ...usual }: RoundSource['skus'][number]): string {
  // Without `offers`, the price and stock of the SKU itself become a single offer without stores,
  // so the lines below handle one form only.
  const { offers = [{ ...usual, stores: [] }] } = usual;
  const told = offers.map(({ stores, price, stock }) => {
    const amount = price === null ? '—' : amountText(price);
    const names = offers.length > 1 && stores.join('、');
    // With a single offer `names` is false and is filtered out. `??` keeps a stock of 0, and only
    // a missing one becomes a dash: code A1, value1 红, no value2, price null and stock 0 give "A1
    // 红 价格:— 库存:0".
    return [names, `价格:${amount}`, `库存:${stock ?? '—'}`].filter(Boolean).join(' ');
  });
  return [code || id, value1, value2, told.join('，')].filter(Boolean).join(' ');
}

/** Whether links can be made of this product. */
function Readiness({ choice, state, source }: ChoiceProps & { source: RoundSource }) {
  const { blockers, extraction, confirmation_required, selling_points } = source;
  // Blockers come first and hide the state of the extraction, since nothing can be made before
  // they are gone.
  if (blockers.length > 0)
    return (
      <Alert
        type="warning"
        showIcon
        title="当前资料不足，暂不能生成"
        description={`还缺：${blockers.join('、')}。补齐后再打开这里。`}
      />
    );
  // This only warns, as links can be made without selling points. An extraction that is completed
  // but carries an error belongs here too.
  if (extraction.status !== 'completed' || extraction.error) {
    const isRunning = extraction.status === 'running';
    // Shared by both buttons: they are closed while anything runs, whichever action it is.
    const button = { size: 'small', disabled: state.running !== null } as const;
    return (
      <Alert
        type="warning"
        showIcon
        title={`${isRunning ? '卖点还在提取。现在生成，' : '卖点提取未完成，'}标题将只使用原标题关键词组。`}
        description={extraction.error && userErrorText(extraction.error)}
        action={
          isRunning ? (
            <ActionButton {...button} onClick={() => void choice.readSource()}>
              重新读取
            </ActionButton>
          ) : (
            extraction.can_reextract && (
              <ActionButton
                {...button}
                loading={state.running === 'reextract'}
                onClick={() => void choice.reextract()}
              >
                重新提取
              </ActionButton>
            )
          )
        }
      />
    );
  }
  // Reached only without blockers and after an extraction without error. When it found no selling
  // points, the tag stands alone.
  return (
    <p>
      <StatusTag kind="success">资料齐全</StatusTag>{' '}
      {selling_points.length > 0 &&
        (confirmation_required ? '点“生成”就采用这些卖点。' : '这些卖点已经采用。')}
    </p>
  );
}
