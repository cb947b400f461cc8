/*
 * Proposes an image for each SKU that the background command returns, and writes the accepted ones
 * into the draft's form. The reply becomes a table of rows held in state, with the chosen image
 * and the tick added to each row. The seller edits these rows in the modal, and nothing reaches
 * the draft until the ticked ones are applied by SKU id. The draft's revision ties the proposal to
 * the state that was matched: after any later revision the apply button is disabled.
 */
import { Alert, Table, type TableProps } from 'antd';
import { useState } from 'react';
import type { Draft, DraftSku, SkuImageMatch } from '../../../contract/listings/drafts.ts';
import { ActionButton, ActionModal } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { type ChangeForm, eachSku, type RunAction } from '../draft-editor/index.ts';
import { ImageSelect, NamedImage } from '../image-select.tsx';

interface Props {
  item: Draft;
  /** The id of the draft with the images. */
  id: string;
  editable: boolean;
  act: RunAction;
  apply: ChangeForm;
}

type MatchRow = SkuImageMatch['rows'][number] & {
  /** The chosen image; empty for none. */
  image: string;
  ticked: boolean;
};

interface Match {
  id: string;
  revision: number;
  rows: MatchRow[];
}

/** Finds images for SKUs by their names, and lets the seller choose. */
export function ImageMatchTool({ item, id, editable, act, apply }: Props) {
  // Rows keep the seller's choices until they are applied or cancelled, or until a new match
  // replaces them.
  const [match, setMatch] = useState<Match | null>(null);
  const rows = match?.rows ?? [];
  // A row counts only with both a tick and an image. The table's ticks, the number in the status
  // text and the applied changes all come from this list, so they agree.
  const chosen = rows.filter(row => row.ticked && row.image);
  // Also false before the first match, when there is no revision to compare.
  const current = match?.revision === item.revision;
  // Assets in the category `unused` don't count: a draft that has nothing else keeps the button
  // disabled.
  const hasImages = item.assets.some(({ category }) => category !== 'unused');

  const findImages = async () => {
    const reply = await act(() => invokeInBackground('builder.match_images', { id }));
    // `id` stands in when the reply names no draft. The modal opens only while this id equals the
    // `id` property.
    if (reply) setMatch({ id: reply.id ?? id, revision: reply.revision, rows: reply.rows.map(proposed) });
  };
  const changeRows = (changed: (row: MatchRow) => MatchRow) =>
    setMatch(match && { ...match, rows: rows.map(changed) });
  const applyImages = () => {
    // Keyed by SKU id and not by position, so the order of the SKUs in the form doesn't matter. A
    // SKU that is not in the map keeps its image.
    const images = new Map(chosen.map(row => [row.sku_id, row.image]));
    apply(eachSku((sku): DraftSku => ({ ...sku, image: images.get(sku.id) ?? sku.image })));
    setMatch(null);
  };

  const columns: TableProps<MatchRow>['columns'] = [
    { title: '规格', dataIndex: 'label', width: 150 },
    { title: '匹配依据', dataIndex: 'reason' },
    {
      title: '当前图片',
      width: 160,
      ellipsis: true,
      // The row holds an asset id. If no asset of the draft has that id, the cell says that there
      // is no image, though `row.current` is set and the row still starts unticked.
      render: (_, row) => {
        const image = item.assets.find(asset => asset.id === row.current);
        return image ? (
          <NamedImage draft={id} image={image} />
        ) : (
          <span className="price-tool-scope">暂无图片</span>
        );
      },
    },
    {
      title: '推荐图片',
      width: 250,
      // Candidates that are no longer among the draft's assets drop out, as `flatMap` flattens the
      // empty array away. Choosing an image also ticks the row if the SKU had none. For a SKU that
      // has an image the tick stays as it was, so replacing it remains a separate decision.
      render: (_, row) => (
        <ImageSelect
          className="price-tool-image"
          aria-label={`推荐图片-${row.label}`}
          placeholder="请选择图片"
          notFoundContent="没有名称相符的图片"
          draft={id}
          images={row.candidates.flatMap(({ id }) => item.assets.find(asset => asset.id === id) ?? [])}
          value={row.image}
          onChange={image =>
            changeRows(other =>
              other.sku_id === row.sku_id
                ? { ...other, image, ticked: other.ticked || !other.current }
                : other,
            )
          }
        />
      ),
    },
  ];

  return (
    <>
      <ActionButton
        disabled={!editable || !hasImages}
        disabledReason={editable ? '商品还没有图片' : undefined}
        onClick={() => void findImages()}
      >
        智能匹配SKU图片
      </ActionButton>
      <ActionModal
        title="SKU图片匹配预览"
        width={800}
        open={match?.id === id}
        okText="应用图片"
        cancelText="取消"
        okButtonProps={{ disabled: !editable || !current || chosen.length === 0 }}
        onOk={applyImages}
        onCancel={() => setMatch(null)}
      >
        <div className="price-tool-preview">
          <Alert
            type="info"
            showIcon
            title="按图片文件名与规格文字匹配，建议使用“白色-大号.jpg”等名称。已有图片默认不勾选覆盖；同名或部分匹配需手动选择。"
          />
          {!current && <Alert type="warning" showIcon title="匹配后商品有改动，请取消后重新匹配。" />}
          <p role="status">
            {chosen.length > 0 ? `将更换 ${chosen.length} 个SKU的图片。` : '请勾选要更换图片的SKU。'}
          </p>
          <Table
            size="small"
            rowKey="sku_id"
            columns={columns}
            dataSource={rows}
            pagination={{ pageSize: 8, hideOnSinglePage: true, showSizeChanger: false }}
            rowSelection={{
              selectedRowKeys: chosen.map(row => row.sku_id),
              // Without an image there is nothing to apply, so the row can't be ticked until one
              // is chosen.
              getCheckboxProps: row => ({ disabled: !row.image }),
              // `keys` is the whole new selection, so rows missing from it lose their tick.
              onChange: keys => changeRows(row => ({ ...row, ticked: keys.includes(row.sku_id) })),
            }}
          />
        </div>
      </ActionModal>
    </>
  );
}

/** The image that a SKU has is replaced only when the seller ticks its row. */
function proposed(row: SkuImageMatch['rows'][number]): MatchRow {
  // With a suggestion `x` and no current image the row starts ticked. With the current image `old`
  // it starts unticked, and so does a row whose suggestion is empty.
  return { ...row, image: row.suggested, ticked: Boolean(row.suggested) && !row.current };
}
