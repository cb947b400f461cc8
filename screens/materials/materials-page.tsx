/*
 * Shows the products that have photos, the options for processing them, and how the work stands.
 * Ticks, store, options and running work live in one object outside the component, to which the
 * page subscribes. Products and stores are read separately, and on each render the remembered
 * codes and store id are matched with them. Only what matches goes down to the options row and the
 * table. A start hands the same matches to the work, and the products are read again afterwards.
 */
import { ReloadOutlined } from '@ant-design/icons';
import { Alert } from 'antd';
import { useSyncExternalStore } from 'react';
import { ActionButton, ask } from '../kit/actions/index.ts';
import { cachedCommandResult, cachedInvoke } from '../kit/cache.ts';
import type { Navigate } from '../kit/navigate.ts';
import { Card, EmptyState, ReadContent, SampleTag } from '../kit/page/index.ts';
import { UnreadStoresNotice } from '../kit/unread-stores-notice.tsx';
import { useAnswer } from '../kit/use-answer.ts';
import { useStores } from '../kit/use-stores.ts';
import { OptionsRow } from './options-row.tsx';
import { createPhotoWork } from './photo-work.ts';
import { ProductTable } from './product-table.tsx';
import { WorkNotice } from './work-notice.tsx';
import './materials.css';

/**
 * One object for the whole module, made on loading. Leaving the page neither stops the work nor
 * forgets its outcome; inside the component, each visit would begin anew.
 */
const work = createPhotoWork(ask);

/** Gives the photos of listings the wanted size and a watermark. */
export function MaterialsPage({ navigate }: { navigate: Navigate }) {
  // React compares the states by identity, so work.state has to return the same object until
  // something changes.
  const state = useSyncExternalStore(work.subscribe, work.state);
  const materials = useAnswer('materials', () => cachedInvoke('materials.list'));
  // Until the stores are read, the list is empty. The rest tells how the reading went and whether
  // the setup is lacking.
  const { stores = [], ...storeReads } = useStores();
  // A cached answer fills in while this visit has no content of its own.
  const list = materials.content ?? cachedCommandResult('materials.list');
  const items = list?.items ?? [];
  // The only product is the one that is meant, like the only store.
  const selected =
    items.length === 1
      ? [...items]
      : items.filter(({ product_code }) => state.selected.includes(product_code));
  // Without a list this is undefined === 0, so false: products that haven't been read are not
  // reported as missing.
  const isEmpty = list?.items.length === 0;
  // A remembered store that is no longer listed gives undefined. The field then shows no choice,
  // and a start asks for a store instead of sending an old id.
  const store = stores.length === 1 ? stores[0] : stores.find(({ record_id }) => record_id === state.store);
  return (
    <div className="page">
      <Card
        title="商品素材"
        note={
          list &&
          !isEmpty && (
            <>
              {`${list.items.length} 个商品 · 已选 ${selected.length}`} <SampleTag />
            </>
          )
        }
        actions={
          list &&
          !isEmpty && (
            <ActionButton
              size="small"
              icon={<ReloadOutlined />}
              loading={materials.reading}
              onClick={materials.read}
            >
              刷新素材
            </ActionButton>
          )
        }
      >
        <ReadContent name="商品素材" content={list} failure={materials.failure} read={materials.read}>
          {({ items, description }) =>
            isEmpty ? (
              <EmptyState
                title="还没有商品素材"
                text="在“商品填写”里添加图片后，商品会显示在这里。"
                actions={
                  <ActionButton uiRole="functional" icon={null} onClick={() => void navigate('builder')}>
                    打开商品填写
                  </ActionButton>
                }
              />
            ) : (
              <>
                <UnreadStoresNotice {...storeReads} navigate={navigate} />
                <Alert
                  className="alert-line"
                  type="info"
                  showIcon
                  title={`处理好的图片：${description || '在软件所在文件夹里'}`}
                  description="每家店铺的每个商品一个文件夹。比例不同时补白边，详情图只按宽度缩小。原图不会改变。"
                />
                <OptionsRow
                  work={work}
                  state={state}
                  stores={stores}
                  store={store?.record_id}
                  setupRequired={storeReads.setupRequired}
                  start={() => work.start(selected, store).then(materials.read)}
                />
                <ProductTable products={items} selected={selected} select={work.select} />
              </>
            )
          }
        </ReadContent>
        <WorkNotice {...state} />
      </Card>
    </div>
  );
}
