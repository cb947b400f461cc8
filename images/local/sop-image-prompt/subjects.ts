import type { ImagePromptSettings } from '../../../contract/image-briefs.ts';
import type { ToldProduct } from './told-product.ts';

/** What an image is about. */
export interface Subject {
  title: string;
  picture: string;
  words: string[];
}

/** A longer text is for reading, and not for an image. In characters. */
const LONGEST_LINE = 18;
const MOST_SPECS = 6;
const SENTENCES = /[\n。；;]+/;
/** Each of these can stand alone. */
const PIECES = /[\n。；;，,]+/;

/** These show the product without a word, so they need nothing but its photos. */
const VIEWS: Omit<Subject, 'words'>[] = [
  { title: '斜侧面', picture: '商品转过四十五度，两个面都看得清，背景素净' },
  { title: '局部细节', picture: '近景，只拍一处边角、接缝或表面，看得清做工' },
  { title: '俯视', picture: '从斜上方看下去，看得清里面或上面的结构' },
  { title: '拿在手里', picture: '一只手自然地拿着或扶着商品，看得出真实大小，手指不挡住重要的部分' },
  { title: '背面和底部', picture: '照片里有背面或底部时照着画；没有时换成侧面' },
];

/**
 * What the images of a product can show when nobody has planned them: each thing that the seller has said of it, and then other
 * views. The first one is the product alone.
 */
export function subjectsOf(
  kind: 'main' | 'detail',
  product: ToldProduct,
  { benefits, usage, problem, contents, restrictions }: ImagePromptSettings,
): Subject[] {
  const { name, facts, skus } = product;
  const points = linesIn(benefits, PIECES);
  const uses = linesIn(usage, PIECES);
  const materials = facts.filter(({ field }) => /材质|面料|工艺/.test(field)).map(({ value }) => value);
  const first: Subject = {
    title: kind === 'main' ? '首图' : '商品总览',
    picture: '商品完整入画，最好认的一面朝着镜头，占画面七成左右；背景干净，底部一道柔和的自然阴影',
    words: kind === 'main' ? [] : [name],
  };
  const specs = skus.map(({ name: spec }) => spec).filter(Boolean);
  const told: (Subject | false)[] = [
    ...points.map(point => ({
      title: '卖点',
      picture: '商品正在使用，文字说到的地方朝着镜头，占画面最大的一块',
      words: [point],
    })),
    ...uses.map(use => ({
      title: '使用场景',
      picture: '商品放在文字说到的场景里，大小和周围的东西相称，背景虚化',
      words: [use],
    })),
    ...linesIn(problem).map(trouble => ({
      title: '解决的问题',
      picture: `左右两格，同一个地方：左边没有这件商品，看得出“${trouble}”；右边用上了它，麻烦没有了`,
      words: [],
    })),
    ...materials.map(material => ({
      title: '材质',
      picture: '近景，看得清表面的纹理和光泽；看不见的用料只写名称，不另摆原料',
      words: [material],
    })),
    specs.length > 1 &&
      specs.length <= MOST_SPECS && {
        title: '规格',
        picture: '各个规格按真实大小并排，文字写在各自下方',
        words: specs,
      },
    ...linesIn(contents).map(content => ({
      title: '包装里有什么',
      picture: '把东西摆开，一件不多、一件不少',
      words: [content],
    })),
    ...(kind === 'detail' ? linesIn(restrictions) : []).map(notice => ({
      title: '注意事项',
      picture: '商品缩小放在一角，文字清楚好读',
      words: [notice],
    })),
  ];
  return [
    first,
    ...inTurns(told.filter(subject => subject !== false)),
    ...VIEWS.map(view => ({ ...view, words: [] })),
  ];
}

/** One of each kind, then the second of each: neighbours show different things. */
function inTurns(subjects: Subject[]): Subject[] {
  const groups = [...Map.groupBy(subjects, ({ title }) => title).values()];
  const longest = Math.max(0, ...groups.map(({ length }) => length));
  return Array.from({ length: longest }, (_, turn) => groups.flatMap(group => group[turn] ?? [])).flat();
}

/** The short texts in what the seller has typed. */
function linesIn(text = '', between = SENTENCES): string[] {
  const lines = text.split(between).map(line => line.trim());
  return [...new Set(lines)].filter(line => line !== '' && [...line].length <= LONGEST_LINE);
}
