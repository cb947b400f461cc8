/*
 * Supplies the label and the example for the text fields of a brief's form. A lookup takes the
 * field and the kind of images, tries the few wordings that differ for main images, and otherwise
 * answers from the general table. The keys of that table also decide which fields can be looked up
 * at all, so a field has to be entered there before a form can ask for it.
 */
import type { BriefMode, BriefText } from '../../../contract/images/image-prompt-form.ts';

interface FieldTexts {
  label: string;
  /** Stands in the field as long as it is empty, and below it afterwards. */
  example: string;
}

/**
 * `satisfies` checks the field names and the shape of the entries, but keeps the exact keys. With
 * a plain type annotation, `AskedText` would lose them and admit fields that have no texts.
 */
const TEXTS = {
  name: { label: '产品名称／款式', example: '例如：透明带盖打包碗' },
  audience: { label: '适合人群', example: '例如：上班族、健身的人' },
  usage: { label: '主要用途与使用场景', example: '例如：上班带饭，微波炉加热' },
  problem: { label: '解决什么问题', example: '例如：汤汁不漏，叠放省地方' },
  benefits: { label: '卖点', example: '例如：透明可视；仅填写已核实内容' },
  appearance: {
    label: '颜色、材质及必须保留的外观特征',
    example: '例如：透明玻璃盒身，蓝色塑料盖，四面卡扣',
  },
  specifications: { label: 'SKU规格补充', example: '例如：蓝色盖的杯口直径 8 厘米' },
  contents: {
    label: 'SKU项目：实际销售数量、配件及套装内容',
    example: '例如：每个SKU都配 1 个保温袋',
  },
  photo_notes: { label: '实物照片说明', example: '例如：第 2 张只看颜色' },
  spec_notes: { label: '规格资料说明', example: '例如：尺寸以表格为准' },
  reference_notes: { label: '参考图说明', example: '例如：只参考背景，不参考商品' },
  platform: { label: '使用平台', example: '例如：微信小店' },
  sku_targets: { label: 'SKU图范围', example: '全部SKU；或填写对应SKU编号' },
  style: { label: '喜欢的视觉风格', example: '例如：浅色背景，生活化场景' },
  color: { label: '文字配色', example: '例如：标题蓝色，副标题橙红，白色描边' },
  detail_color: {
    label: '详情图配色',
    example: '模块标题色、卖点强调色、正文色、参数／注释色；或由模型搭配',
  },
  sku_color: { label: 'SKU图配色', example: '例如：每个SKU用盖子的颜色' },
  brand_colors: { label: '禁用颜色或品牌指定色', example: '例如：不用黑色；品牌蓝 #1E5AA8' },
  stagger_custom: { label: '自定义错落陈列方式', example: '例如：三件呈弧形错落' },
  angles_custom: { label: '自定义展示角度', example: '例如：盖子半开，从斜上方看' },
  display_count: { label: '件数', example: '几件，例如：一大一小' },
  display_angles: { label: '角度', example: '角度，例如：略微俯视' },
  arrangement: { label: '位置', example: '位置，例如：主体居中' },
  main_arrangement: { label: '主图陈列', example: '主图，例如：主体居中，四周留白' },
  detail_arrangement: { label: '详情图陈列', example: '详情图，例如：文字在上，商品在下' },
  price_details: { label: '已核实价格及对应SKU', example: '例如：640ml 29.90 元；1040ml 39.90 元' },
  quantity_text: { label: '指定的数量文字', example: '例如：3 个装' },
  restrictions: { label: '不适用范围、注意事项或禁止宣传内容', example: '例如：不能进烤箱；不写“防摔”' },
  special: { label: '其他特别要求与交付标准', example: '例如：首图不加边框；先交两张看风格' },
  save_location: { label: '成图保存位置', example: '例如：网盘“新品图片”文件夹' },
  file_naming: { label: '文件命名', example: '例如：商品编号_主图_01；SKU图带SKU编号' },
  delivery_time: { label: '交付时间要求', example: '例如：2026-09-20 18:00前' },
} as const satisfies Partial<Record<BriefText, FieldTexts>>;

export type AskedText = keyof typeof TEXTS;

/** Main images show the product in general. */
const OF_MAIN_IMAGES: Partial<Record<AskedText, FieldTexts>> = {
  spec_notes: { label: TEXTS.spec_notes.label, example: '例如：尺寸只供参考，不写在图上' },
  price_details: { label: '已核实商品价格与计价单位', example: '例如：29.90 元一个' },
};

export function textsOf(field: AskedText, mode: BriefMode): FieldTexts {
  // An entry for main images replaces the whole pair, so it has to carry the label even where only
  // the example differs. For `price_details`, `main` gets the price with its unit and `sku` the
  // price for each SKU; `name` has no such entry and reads the same in both.
  return (mode === 'main' && OF_MAIN_IMAGES[field]) || TEXTS[field];
}
