export { AttributePanel } from './attribute-panel.tsx';
export { CategoryPathSelects } from './category-path.tsx';
