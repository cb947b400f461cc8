export const SKU_GUIDE =
  'SKU文案必须逐条完整包含原value1/value2，数字、原单位、共N的数量表达逐字保留；仅在每级30字预算内添加修饰词，无空间保持原文，不得替换、删减或补猜长度单位；补充说明不是规格事实，不拼回规格。';

/** The new product keeps it as what its images and texts should be like, so it says nothing of how to write them. */
export const DIRECTION = '根据1688货源资料和已确认的商品事实生成本款可上架商品方案';
