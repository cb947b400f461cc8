/*
 * Turns the keys, states and store data of listing records into short text for the screen. Keys
 * and states have a map each, since one word can need two labels: `operator` is 操作人 as a key and
 * 人工填写 as a state. What a map lacks is shown as it stands when it holds Chinese, and otherwise
 * gets a general text, so that no bare English key reaches the seller. For stores, code and name
 * are found separately, each with its own fallback, and then joined to one label.
 */
import { type StoreRecord, storeField } from '../../contract/stores.ts';

/** What the keys of the listing records are called on screen. */
const FIELD_LABELS = new Map(
  Object.entries({
    id: '编号',
    record_id: '记录编号',
    store_id: '店铺编号',
    store_ids: '目标店铺',
    table_id: '数据表编号',
    app_token: '多维表格标识',
    field_id: '字段编号',
    field_name: '字段名称',
    type: '类型',
    property: '字段属性',
    revision: '资料版本',
    digest: '内容校验码',
    action: '操作',
    before: '原内容',
    payload: '提交内容',
    result: '执行结果',
    observed: '核对结果',
    state: '状态',
    status: '状态',
    module: '功能模块',
    error: '错误说明',
    message: '说明',
    note: '备注',
    warnings: '提示',
    errors: '错误',
    ok: '检查通过',
    data: '结果内容',
    items: '条目',
    records: '记录',
    fields: '字段内容',
    name: '名称',
    title: '标题',
    code: 'SKU编码',
    spu: '来源SPU编号',
    spu_name: '来源SPU名称',
    spu_code: '来源SPU编号',
    source_record_id: '来源记录编号',
    source_specification_description: '来源规格说明',
    source_specification_name: '来源规格名称',
    cost_display_yuan: '成本（元）',
    cost: '来源成本',
    freight: '来源快递费',
    quantity: '件数',
    stock: '库存',
    price: '售价',
    value1: '规格值一',
    value2: '规格值二',
    spec1: '规格类型一',
    spec2: '规格类型二',
    source_url: '来源链接',
    sku_source_url: 'SKU来源链接',
    spu_source_url: 'SPU来源链接',
    image: '图片',
    images: '图片',
    image_url: '图片链接',
    source_sku_code: '来源SKU编码',
    source_spu_code: '来源SPU编码',
    source_attachment_id: '来源附件编号',
    source_sha256: '来源文件校验标识',
    stock_source: '库存依据',
    cost_source: '成本依据',
    enabled: '启用',
    created_at: '创建时间',
    updated_at: '更新时间',
    deleted: '已删除',
    total: '总数',
    count: '数量',
    has_more: '还有更多',
    page_token: '翻页标识',
    url: '链接',
    path: '文件位置',
    file_token: '文件标识',
    file_name: '文件名称',
    file_size: '文件大小',
    size: '大小',
    sku_id: 'SKU编号',
    builder_id: '填写记录编号',
    job_id: '任务编号',
    request_id: '请求编号',
    operator: '操作人',
    producer: '执行方',
    assets: '素材',
    category1: '一级类目',
    category2: '二级类目',
    category3: '三级类目',
    sha256: '文件校验标识',
    width: '宽度',
    height: '高度',
    mode: '模式',
    source: '来源依据',
    confirmed: '已确认',
    source_scope: '来源范围',
    options: '店铺与规格核对',
    category: '类目',
    store: '目标店铺',
    main: '主图',
    detail: '详情图',
    skus: 'SKU明细',
    form: '填写内容',
    direction: '制作方向',
    facts: '商品事实',
    qualification: '资质',
    pricing: '定价规则',
    scope: '适用范围',
    multiplier: '倍数',
    cost_field: '成本字段',
    freight_field: '快递费字段',
    sale_quantity_field: '一次销售数量字段',
    cost_quantity_field: '成本单位数量字段',
    unit_mode: '售卖单位规则',
    missing: '缺失项',
    required: '必填',
    target: '目标',
    plan: '计划',
    steps: '执行步骤',
  }),
);

/** What the states of the listing records are called on screen. */
const STATE_LABELS = new Map(
  Object.entries({
    draft: '草稿',
    editing: '编辑中',
    checked: '已预检',
    created: '已创建',
    ready: '已就绪',
    pending: '等待处理',
    planned: '已计划',
    confirmed: '已确认',
    scheduled: '已排期',
    running: '执行中',
    working: '处理中',
    executing: '执行中',
    paused: '已暂停',
    completed: '已完成',
    finished: '已结束',
    accepted: '已采用',
    failed: '失败',
    error: '出错',
    rejected: '已拒绝',
    cancelled: '已取消',
    canceled: '已取消',
    missed: '已错过',
    stale: '已过期',
    blocked: '已阻塞',
    uncertain: '结果待确认',
    needs_reconcile: '待核对',
    queued: '排队中',
    claimed: '已领取',
    submitting: '提交中',
    received: '已接收',
    downloading: '下载中',
    downloaded: '已下载',
    uploading: '上传中',
    importing: '正在导入',
    creating: '正在创建',
    waiting: '等待中',
    idle: '空闲',
    success: '成功',
    passed: '已通过',
    valid: '有效',
    invalid: '无效',
    available: '可用',
    unavailable: '暂不可用',
    unknown: '结果未知',
    not_applicable: '不适用',
    required: '必填',
    manual: '人工处理',
    operator: '人工填写',
    source_plus: '来源价加价',
    cost_plus: '成本加价',
    direct: '直接定价',
    main: '主图',
    detail: '详情图',
    sku: 'SKU图',
    images: '图片',
    title: '标题',
    skus: 'SKU',
    qualification: '资质',
    same: '同一售卖单位',
    ratio: '按比例换算',
  }),
);

/** Whether a text holds Chinese, and so can stand on screen as it is. */
export function isChinese(text: string): boolean {
  // One character in the range is enough, so a mixed text such as `SKU编码` counts as Chinese.
  // Punctuation such as `，` lies outside the range and doesn't count by itself.
  return /[\u3400-\u9fff]/.test(text);
}

/** The label of a known key; nothing for any other. */
export function knownFieldLabel(key: string): string | undefined {
  // The case of the key matters: `price` has a label, `Price` has none. Since this is a Map,
  // `constructor` gives undefined and not an inherited function.
  return FIELD_LABELS.get(key);
}

/** A name for any key. The index, from 0, tells keys apart that have none of their own. */
export function fieldLabel(key: unknown, index = 0): string {
  // Null and undefined count as an empty key and get a numbered name. A caller that shows several
  // unknown keys must pass the index, or each of them is called 第1项资料.
  const text = String(key ?? '');
  // A known label comes first, then the key's own Chinese, then the number: `constructor` at index
  // 2 becomes 第3项资料.
  return knownFieldLabel(text) ?? (isChinese(text) ? text : `第${index + 1}项资料`);
}

export function stateLabel(state: unknown): string {
  const text = String(state ?? '');
  // A missing state stays blank. Without this, it would read 状态待核对, as if there were something to
  // check.
  if (text === '' || isChinese(text)) return text;
  return STATE_LABELS.get(text) ?? '状态待核对';
}

/** Store codes are short on screen: STORE12 is ST12. */
export function normalizeStoreCode(code: unknown): string {
  // Digits stay as they are, so STORE01 becomes ST01, and `store12` in small letters becomes ST12.
  // A code that is short already doesn't change, so it does no harm to call this twice. The word
  // boundaries leave MYSTORE12 alone.
  return String(code ?? '').replace(/\bSTORE(\d+)\b/gi, 'ST$1');
}

/** A store's short code. */
export function storeCode(store: StoreRecord): string {
  // `||` and not `??`, so that an empty field falls back to `code` too. Without either, the result
  // is an empty text.
  return normalizeStoreCode(storeField(store, '店铺编号') || store.code);
}

/** What a store is called on the marketplace, else by its seller. */
export function storeName(store: StoreRecord): string {
  return String(storeField(store, '店铺后台名称') || store.name || '');
}

/** A store's code and name, as far as it has them. */
export function storeLabel(store: StoreRecord | null | undefined): string {
  // Empty parts are dropped before joining, so a store without a name is just ST12, with no
  // separator behind it. No store gives an empty text.
  return store ? [storeCode(store), storeName(store)].filter(Boolean).join(' · ') : '';
}
