export { CategoryPathSelects, categoryPatch } from './category-path.tsx';
export { AttributePanel } from './draft-attributes.tsx';
export { PlanAttributes } from './plan-attributes.tsx';
