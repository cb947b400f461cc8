/*
 * Interprets the sheets of an opened workbook as a product with facts, SKUs and photos, and
 * collects what the seller has to mend. The readers share one list of issues and append to it, so
 * the order of the calls is the order in which the seller sees them. SKU rows are read before the
 * photo sheet, whose row numbers are checked against them. A bad cell adds an issue and reading
 * goes on, so one upload can show many problems. Only the level “error” makes the template
 * invalid; “warning” and “pending” don't.
 */
import { isPrice, typedNumber } from '../../contract/money.ts';
import type {
  ProductTemplate,
  TemplateIssue,
  TemplateMaterial,
  TemplateSku,
} from '../../contract/products/template.ts';
import { USUAL_STOCK } from '../../contract/skus/new-sku.ts';
import type { Sheet } from '../../platform/workbook/read.ts';
import { filledRows, reportOtherSheets, type TemplateRow } from './headers-and-cells.ts';
import { IMAGE_COLUMNS, LISTING_FIELDS, PRODUCT_FIELDS, SKU_COLUMNS } from './known-columns.ts';

interface NumberColumn {
  /** What may stand beside the number. */
  unit?: Parameters<typeof typedNumber>[1];
  /**
   * Has to reject NaN too, since the conversion of a text can end in it.
   */
  isValid(value: number): boolean;
  /** The words for a seller who wrote something else. */
  demand: string;
}

/**
 * Any finite amount passes, so unlike a price it may be 0.
 */
const COST: NumberColumn = { unit: 'yuan', isValid: Number.isFinite, demand: '请填写金额，只写数字' };

/** What a number in a SKU's row must be. */
const NUMBERS = {
  quantity: {
    unit: 'pieces',
    isValid: value => Number.isSafeInteger(value) && value > 0,
    demand: '请填写大于0的整数',
  },
  price: {
    unit: 'yuan',
    isValid: isPrice,
    demand: '请只写大于0的数字，最多两位小数，例如 29.90；没定价就留空',
  },
  stock: { unit: 'pieces', isValid: Number.isSafeInteger, demand: '请填写整数' },
  cost: COST,
  shipping_fee: COST,
  pricing_factor: { isValid: value => value > 0, demand: '请填写大于0的数字' },
} satisfies Partial<Record<keyof typeof SKU_COLUMNS, NumberColumn>>;

/** “13元/个” */
const OF_ONE_PIECE = /[/／]\s*[^\s份套]$/;
const NO_SPECIFICATION = '还没有规格，上架前请补上';

export function readTemplate(sheets: Sheet[]): Omit<ProductTemplate, 'source'> {
  const issues: TemplateIssue[] = [];
  reportOtherSheets(sheets, issues);
  const product = readProduct(filledRows(sheets, '商品', issues), issues);
  const skuRows = filledRows(sheets, 'SKU', issues).filter(row => !isSum(row, issues));
  const skus = skuRows.map(row => readSku(row, issues));
  // Row numbers as the sheet shows them. Rows with sums are already filtered out, so a photo can't
  // refer to one.
  const numbers = new Set(skuRows.map(({ number }) => number));
  const materials = [
    ...skuRows.flatMap(otherPhotos),
    ...filledRows(sheets, '图片', issues).flatMap(row => readMaterials(row, numbers, issues)),
  ];
  // A function, because it is asked twice: before the issue about an empty template may be added,
  // and again for the final result.
  const hasErrors = () => issues.some(({ level }) => level === 'error');
  const { name, brand, description, facts } = product;
  // Facts, SKUs and materials are objects and count by being there, while the three texts count
  // only when they aren't empty. A template with other errors isn't called empty as well.
  const isFilled = [name, brand, description, ...facts, ...skus, ...materials].some(Boolean);
  if (!isFilled && !hasErrors())
    issues.push({ field: '商品', level: 'error', message: '还没有填写内容，请先填写商品资料和规格' });
  else {
    if (!name) issues.push({ field: '商品', level: 'warning', message: '没有商品名称，请在创建商品时填写' });
    if (skus.length === 0) issues.push({ field: 'SKU', level: 'pending', message: NO_SPECIFICATION });
  }
  return { valid: !hasErrors(), ...product, skus, materials, issues, warnings: [], reference: null };
}

function readProduct(
  rows: TemplateRow<'商品'>[],
  issues: TemplateIssue[],
): Pick<ProductTemplate, 'name' | 'brand' | 'description' | 'facts'> {
  // Keeps the order of the rows for the facts. When a field repeats with another value, the first
  // value stays and the later row gets the error.
  const values = new Map<string, string>();
  for (const { number, texts } of rows) {
    const { value, hint } = texts;
    // “材质：” and “材质” are the same field.
    const field = texts.field.replace(/\s*[:：]$/, '');
    const report = (level: TemplateIssue['level'], message: string) =>
      issues.push({ field: `商品 第${number}行`, level, message });
    // A row without content is silent if its hint is one of the template's own or empty, as some
    // of those hints are. Any other text there was probably meant as content.
    if (!value) {
      if (!Object.values(PRODUCT_FIELDS).includes(hint))
        report('warning', '内容是空的。写在“填写提示”里的不会读取，请移到“内容”');
    } else if (!field) report('error', '有内容，但没有项目名称，请补上');
    else if ((values.get(field) ?? value) !== value) report('error', `“${field}”重复，请合并为一行`);
    else values.set(field, value);
  }
  // Relies on the order of LISTING_FIELDS: name, brand, description.
  const [name = '', brand = '', description = ''] = Object.values(LISTING_FIELDS).map(field =>
    values.get(field),
  );
  const facts = [...values]
    .filter(([field]) => !Object.values(LISTING_FIELDS).includes(field))
    .map(([field, value]) => ({ field, value, source: '商品资料模板', status: 'confirmed' as const }));
  return { name, brand, description, facts };
}

/** Sellers add up their stock below the SKUs. A SKU with the sum of all prices would be listed like the others. */
function isSum({ number, texts }: TemplateRow<'SKU'>, issues: TemplateIssue[]): boolean {
  // Blanks are removed first, so “合 计：” is found. The whole text has to match: a specification
  // that merely contains such a word remains a SKU.
  const found = /^(?:合计|总计|小计|共计)[:：]?$/.test(texts.specification.replace(/\s/g, ''));
  if (found)
    issues.push({ field: `SKU 第${number}行`, level: 'warning', message: '这一行是合计，没有作为规格读取' });
  return found;
}

function readSku({ number, texts, unusable }: TemplateRow<'SKU'>, issues: TemplateIssue[]): TemplateSku {
  const report = (level: TemplateIssue['level'], message: string) =>
    issues.push({ field: `SKU 第${number}行`, level, message });
  // Returns null for an empty cell and for an invalid one, but reports only the latter. Call it
  // once for each column, or the issue appears twice.
  const numberIn = (column: keyof typeof NUMBERS): number | null => {
    const text = texts[column];
    if (!text) return null;
    const { unit, isValid, demand }: NumberColumn = NUMBERS[column];
    const value = column === 'pricing_factor' ? factorOf(text) : Number(typedNumber(text, unit));
    if (isValid(value)) return value;
    report('error', `${SKU_COLUMNS[column].header}“${text}”有误，${demand}`);
    return null;
  };
  // An unusable cell also has an empty text. It isn't reported as missing, since the seller did
  // write something there.
  const isOpen = (column: keyof typeof texts) => !texts[column] && !unusable.includes(column);
  if (isOpen('specification')) report('pending', NO_SPECIFICATION);
  if (isOpen('price')) report('pending', '还没有售价，上架前请补上');
  // Only null falls back, so a typed 0 stays 0. An invalid stock such as 1.5 gets the usual number
  // too, but its error already makes the template invalid.
  const stock = numberIn('stock') ?? USUAL_STOCK;
  if (stock === 0) report('pending', '库存是 0，上架前请补库存，或删掉这个规格');
  const { unit, lid, code, note } = texts;
  const [image_name = ''] = fileNames(texts.image_name);
  // Read before the amounts, which depend on it.
  const quantity = numberIn('quantity');
  /** For all pieces that are sold together. */
  const amountIn = (column: 'price' | 'cost'): number | null => {
    const text = texts[column];
    // “13元/个” with “3个” would list three pieces at the price of one, so it is refused. With a
    // quantity of 1 both prices are the same. An empty quantity is null, which Number turns into
    // 0, so the amount is read as it stands.
    if (!OF_ONE_PIECE.test(text) || Number(quantity) <= 1) return numberIn(column);
    report('error', `${SKU_COLUMNS[column].header}“${text}”是单个的，请填写一份（${texts.quantity}）的金额`);
    return null;
  };
  if (lid && !SKU_COLUMNS.lid.choices.includes(lid)) report('error', `盖型“${lid}”有误，请从列表选择`);
  // The unit of the quantity is what remains after the last digit, without a closing “装”: “５双装”
  // leaves “双”.
  return {
    row: number,
    image_name,
    code,
    unit,
    lid,
    note,
    // Sellers break long texts into lines.
    specification: texts.specification.replace(/\s+/g, ' '),
    quantity,
    quantity_unit: quantity === null ? '' : texts.quantity.replace(/^.*\p{Nd}|装$/gsu, '').trim(),
    price: amountIn('price'),
    stock,
    stock_source: texts.stock ? '商品资料模板' : `模板未填写，默认${USUAL_STOCK}`,
    cost: amountIn('cost'),
    shipping_fee: numberIn('shipping_fee'),
    pricing_factor: String(numberIn('pricing_factor') ?? ''),
  };
}

/** The row of a SKU has one photo. What the seller has written after it is listed with the other photos. */
function otherPhotos({ number, texts }: TemplateRow<'SKU'>): TemplateMaterial[] {
  // Skips the first name, which readSku takes as image_name.
  const [, ...others] = fileNames(texts.image_name);
  return others.map(file_name => ({ sku_row: number, 类型: 'SKU图', file_name, 说明: '' }));
}

function readMaterials(
  { number, texts }: TemplateRow<'图片'>,
  skuRows: Set<number>,
  issues: TemplateIssue[],
): TemplateMaterial[] {
  const report = (message: string) => issues.push({ field: `图片 第${number}行`, level: 'error', message });
  const { type, note } = texts;
  // A cell may name several files. Each becomes its own material with the same type, note and SKU
  // row.
  const names = fileNames(texts.file_name);
  if (names.length === 0) report('没有文件名，请补上，或删除这一行');
  if (!IMAGE_COLUMNS.type.choices.includes(type))
    report(type ? `类型“${type}”有误，请从列表选择` : '请从列表选择类型');
  // Null means that the photo isn't tied to one SKU. A text that gives no number becomes 0, which
  // is no row of a sheet, so it is reported below instead of passing as empty.
  const sku_row = texts.sku_row ? Number(typedNumber(texts.sku_row) ?? 0) : null;
  if (sku_row !== null && !skuRows.has(sku_row)) report(`“SKU”表第${texts.sku_row}行没有规格，请核对行号`);
  return names.map(file_name => ({ sku_row, 类型: type, file_name, 说明: note }));
}

/**
 * The files that a cell names. Windows copies a path with its folders and quotes. It also hides how names end, and only then a
 * sign between two words has to separate them: “红、蓝.jpg” can be one file.
 */
function fileNames(text: string): string[] {
  const hasEndings = /\.[a-z]{3,4}\b/i.test(text);
  // With endings, “白.jpg、白2.PNG，白3” is split after each ending, even at a blank. Without them,
  // “粉、粉 侧面” is split at “、” only, since a blank may belong to a name. The lookbehind keeps the
  // ending, and a closing quote, with the name before it.
  const names = text.split(hasEndings ? /[\r\n]+|(?<=\.[a-z]{3,4}"?)[\s,，、;；/]+/i : /[\r\n、;；]+/);
  return names.map(name => name.replace(/^.*\\|"/g, '').trim()).filter(Boolean);
}

/** "150%" is one and a half times. */
function factorOf(text: string): number {
  const isPercentage = /[%％]\s*$/.test(text);
  // “128.7%” becomes “128.7e-2”, which is parsed as 1.287 in one step, without a division that
  // could add a rounding error.
  return Number(isPercentage ? `${typedNumber(text, 'percent')}e-2` : typedNumber(text));
}
