import type { DraftAsset, DraftSku } from '../listings/drafts.ts';

/** What the seller writes down for somebody else who draws a product's images: a brief, and the instruction that is made of it. */

/** Which images a brief is about. */
export const BRIEF_MODES = ['main', 'sku', 'detail', 'all'] as const;
export type BriefMode = (typeof BRIEF_MODES)[number];

/** Whether such a brief asks for images of this kind. */
export function asksFor(kind: Exclude<BriefMode, 'all'>, mode: BriefMode): boolean {
  return mode === kind || mode === 'all';
}

export const imagePromptModeLabels: Readonly<Record<BriefMode, string>> = {
  main: '主图',
  sku: 'SKU图',
  detail: '详情图',
  all: '整套图',
};

/** Whoever draws decides. It stands alone in a list of choices, and so does `NOT_NEEDED`. */
export const LEFT_OPEN = '由模型安排';
export const NOT_NEEDED = '不需要';
/** A text field says what is meant. */
export const OWN_WORDS = '自定义';

/** What the seller can choose from, in this order. */
export const BRIEF_CHOICES = {
  display_types: ['单件主视觉', '多件组合', '同款多角度', '实际销售套装', LEFT_OPEN],
  stagger: [NOT_NEEDED, '前后错落', '高低错落', '大小远近层次', '弧形排列', '阶梯排列', OWN_WORDS, LEFT_OPEN],
  angles: ['正面', '斜侧面', '侧面', '俯视', '平视', '局部细节', OWN_WORDS, LEFT_OPEN],
} as const satisfies Record<string, readonly string[]>;
export type BriefChoice = keyof typeof BRIEF_CHOICES;

/** Of these, one is chosen. The last one counts when nothing was. */
export const BRIEF_OPTIONS = {
  show_name: ['是', '否'],
  show_price: ['是', '否'],
  quantity_mode: ['不写', '指定文字'],
  arrangement_mode: ['相同', '不同', LEFT_OPEN],
} as const satisfies Record<string, readonly string[]>;
export type BriefOption = keyof typeof BRIEF_OPTIONS;

/** The first one is the usual one. */
export const IMAGE_FILE_FORMATS = ['PNG', 'JPG', 'WebP'] as const;
export type ImageFileFormat = (typeof IMAGE_FILE_FORMATS)[number];

/** The usual style, which asks for nothing. */
export const STYLE_LEFT_OPEN = '参考附件，由模型安排';
/** The SKU images have the colours of the main images. */
export const SAME_AS_MAIN = '沿用主图';

/** The fields that stand in an instruction under a label of their own, in this order. */
export const BRIEF_LABELS = {
  usage: '主要用途与使用场景',
  problem: '解决什么问题',
  appearance: '必须保留的外观',
  platform: '使用平台',
  style: '视觉风格',
  photo_notes: '实物照片说明',
  spec_notes: '规格资料说明',
  reference_notes: '参考图说明',
  sku_targets: 'SKU制作范围',
  detail_color: '详情文案配色',
  brand_colors: '禁用颜色或品牌指定色',
  arrangement_mode: '主图与详情陈列方式',
  main_arrangement: '主图陈列要求',
  detail_arrangement: '详情陈列要求',
  show_name: '是否写产品名称',
  show_price: '是否展示价格',
  price_details: '已核实价格与对应SKU',
  quantity_mode: '数量说明方式',
  quantity_text: '指定数量文字',
  stagger_custom: '错落陈列要求',
  angles_custom: '展示角度要求',
  save_location: '成图保存位置',
  file_naming: '文件命名',
  delivery_time: '交付时间',
} as const;

/** The other texts of a brief. */
export const BRIEF_TEXTS = [
  'name',
  'color',
  'arrangement',
  'special',
  'audience',
  'benefits',
  'specifications',
  'contents',
  'restrictions',
  'sku_color',
  'display_count',
  'display_angles',
] as const;

/** Those that describe the product. They are the same in all of its briefs. */
export const sharedKeys = [
  'name',
  'audience',
  'usage',
  'problem',
  'benefits',
  'appearance',
  'specifications',
  'contents',
  'restrictions',
  'photo_notes',
  'spec_notes',
  'reference_notes',
] as const satisfies BriefText[];

/** What the page fills in from a planned product. */
export const FILLED_IN = ['name', 'benefits', 'main_count', 'detail_height'] as const;

/** Those that a brief of this kind doesn't ask for. They keep their last value. */
export const hiddenKeys = {
  main: ['specifications', 'contents'],
  sku: ['name', 'audience', 'usage', 'problem'],
  detail: [],
  all: [],
} as const satisfies Record<BriefMode, BriefText[]>;

export type BriefText = (typeof BRIEF_TEXTS)[number] | keyof typeof BRIEF_LABELS;
export type BriefNumber =
  | 'main_count'
  | 'width'
  | 'height'
  /** For each SKU. */
  | 'sku_count'
  | 'sku_width'
  | 'sku_height'
  | 'sets'
  | 'detail_width'
  /** Of the whole long image. */
  | 'detail_height'
  /** 0 when it isn't cut. */
  | 'slice_height';

/** A brief as it is stored. Only fields that its kind doesn't ask for may be missing. */
export type ImagePromptSettings = Partial<Record<Exclude<BriefText, BriefOption>, string>> &
  Record<BriefNumber, number> &
  Record<BriefChoice, string[]> & { [Option in BriefOption]: (typeof BRIEF_OPTIONS)[Option][number] } & {
    entry_mode: BriefMode;
    form_version: 2;
    include_detail: boolean;
    /** Texts of the program that the seller can add. */
    common_color: boolean;
    common_layout: boolean;
    format: ImageFileFormat;
  };

/** A product that stands nowhere but in its brief, in the shape of a job. */
export interface LocalPromptJob {
  /** "local-" and 32 hex digits. */
  id: string;
  local: true;
  /** Counts the stored changes, from 1. */
  revision: number;
  state: 'editing';
  /** The SKUs as the seller has typed them: one in a line, with “｜” before what is delivered. */
  sku_text: string;
  form: { title: string; skus: LocalSku[] };
  assets: DraftAsset[];
  preparation: { name: string; revision: number; facts: []; attachments: LocalMaterial[] };
  /** What has become of the draft before, when it couldn't be opened. Only in an answer, and never stored. */
  notice?: string;
}

export interface LocalSku extends Pick<DraftSku, 'id' | 'code' | 'value1'> {
  contents: string;
  /** It has a specification, and what is delivered. */
  complete: boolean;
}

/** A file that the seller has added to such a product. */
export interface LocalMaterial {
  /** The same value as `sha256`. */
  id: string;
  name: string;
  /** The copy's name in the folder `materials` of the draft. */
  file: string;
  sha256: string;
  /** A picture as a small data URL. Only in an answer, and never stored. */
  thumbnail?: string | null;
}

/** What the seller types for it. */
export interface LocalForm {
  name: string;
  sku_text: string;
}

interface Named {
  /** Of the product's job, or of a draft. */
  id: string;
}

interface Brief extends Named {
  mode: BriefMode;
  settings: ImagePromptSettings;
  /** What the seller has left as it was filled in. It isn't stored, so that the next brief follows the product. */
  filled_in?: (typeof FILLED_IN)[number][];
  /** Only of a draft, with the revision on which it rests. */
  local?: LocalForm;
  local_revision?: number;
}

/** Acts on exactly what the seller has seen. Refused when the product or the brief has changed since. */
type Shown = Brief & { token: string };

export type ImagePromptAction =
  /** Opens the draft that was open last. With `fresh`, it is a new one, and the one before stays on disk. */
  | { action: 'local_load'; fresh?: boolean }
  /** Lets the seller choose files for a draft. */
  | (Named & { action: 'local_attach' })
  | (Named & { action: 'load' })
  | (Brief & { action: 'draft' | 'preview' })
  | (Shown & { action: 'validate' | 'export' | 'docx' });

/** What each action answers. */
export interface ImagePromptAnswers {
  local_load: LocalPromptJob;
  local_attach: { job: LocalPromptJob; cancelled?: true };
  load: SavedBriefs;
  draft: { saved: true; local_job?: LocalPromptJob };
  preview: ImagePromptPreview;
  validate: { prompt: string };
  export: ExportedInstruction;
  docx: ExportedInstruction | { cancelled: true };
}

type SavedBrief = Partial<ImagePromptSettings>;

/** All briefs of a product. */
export interface SavedBriefs {
  /** The last one. */
  draft: { mode: BriefMode; settings: SavedBrief } | null;
  modes: Partial<Record<BriefMode, SavedBrief>>;
  shared: Partial<Record<(typeof sharedKeys)[number], string>>;
  /** What has become of them, when they couldn't be read. */
  notice?: string;
}

export interface ImagePromptPreview {
  token: string;
  prompt: string;
  local_job?: LocalPromptJob;
  /** What was too long for the instruction. Its attachments have it. */
  attachment_fields: string[];
  /** In Unicode code points. */
  characters: number;
  /** All that a person reads who draws the images. */
  tasks: string;
  /** The names of the text files. */
  files: string[];
  material_count: number;
  warning: string;
}

export interface ExportedInstruction {
  /** Of the document, or of the folder. */
  path: string;
  /** Of the folder. */
  materials_path: string;
  prompt: string;
  characters: number;
  files: string[];
}
