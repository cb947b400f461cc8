/*
 * Renders what a plan draws on as a list of names and texts, and below it one line per image with
 * the task that the image has for a buyer. It only reads the draft and keeps no state, so both
 * lists follow the draft at the next render.
 */
import type { ImageDraft } from '../../../../contract/images/plan-draft.ts';
import { type ImageSlot, KIND_NAMES } from '../../../../contract/images/planned-image.ts';
import { lackOf } from './missing-in-images.ts';

/** From what the images are planned, and which question of a buyer each of them answers. */
export function ContentSources({ draft }: { draft: ImageDraft }) {
  const { content_sources: sources, images } = draft;
  // The last row counts the images for which lackOf finds nothing: with five images, one of them
  // without its photo, it says 4.
  const rows: [name: string, text: string][] = [
    ['卖点', sources.selling_points],
    ['场景和人群', sources.scenes],
    ['商品事实', sources.facts],
    ['SKU', sources.sku],
    ['商品描述', sources.description || '当前未返回已采用商品描述摘要'],
    ['使用照片', `${photosInUse(draft)} 张`],
    [
      '生产状态',
      `${draft.state === 'promoted' ? '已采用' : '未制作'}；交付图片预估：${images.filter(image => !lackOf(image, draft)).length} 张`,
    ],
  ];
  return (
    <>
      <dl className="suite-sources">
        {rows.map(([name, text]) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd>{text || '还没有'}</dd>
          </div>
        ))}
      </dl>
      <h3>每图购买任务</h3>
      <ol className="suite-tasks">
        {images.map(image => (
          <li key={image.id}>{taskWithRole(image)}</li>
        ))}
      </ol>
    </>
  );
}

/** Those that at least one of the images is made from. */
function photosInUse({ images, material_selection, reference_mode, style_references }: ImageDraft): number {
  const { primary_asset_id, sku_bindings } = material_selection;
  // Whatever style_references holds counts only in the mode 'reference'.
  const styles = reference_mode === 'reference' ? Object.values(style_references) : [];
  const used = [
    primary_asset_id,
    ...Object.values(sku_bindings),
    ...images.flatMap(({ reference_ids }) => reference_ids),
    ...styles.flatMap(({ asset_ids }) => asset_ids),
  ];
  // The Set counts a photo once however often it is used: 'a' as the main photo and also bound to
  // a SKU gives 1. A null id means that no photo is chosen.
  return new Set(used.filter(id => id !== null)).size;
}

/** Some tasks begin with the role already. */
function taskWithRole(image: ImageSlot): string {
  const { kind, role_label } = image;
  // A SKU image goes by the name of its kind even if it has a role_label; the others do so only
  // when theirs is empty.
  const role = (kind !== 'sku' && role_label) || KIND_NAMES[kind];
  const task = taskOf(image) || '还没有规划';
  // Turns the first colon of the task into a comma, so that it doesn't compete with the one after
  // the role: "卖点：轻便" under the role "首图" becomes "首图：卖点，轻便".
  return task.startsWith(role) ? task : `${role}：${task.replace('：', '，')}`;
}

export function taskOf({ main_decision_task, recipe }: ImageSlot): string {
  return main_decision_task ?? recipe?.design?.main_decision_task ?? '';
}
