import type { DraftForm } from '../../../contract/drafts.ts';
import type { ImageScene, PatternKind } from '../../../contract/single-image.ts';
import { refuse } from '../../../platform/refusal.ts';

/** The texts from which prompts are made, by scene. They come with the program. */
export interface Templates {
  scenes: Partial<Record<ImageScene, { template?: string; max_chars?: number }>>;
}

export function promptFor(
  form: DraftForm,
  scene: ImageScene,
  _option: PatternKind | undefined,
  { scenes }: Templates,
): string {
  const template = scenes[scene]?.template;
  if (!template) throw refuse('没有这种图片，请重新选择');
  return template.replaceAll('{{product_name}}', form.title?.trim() ?? '');
}
