export { AttributePanel } from './attribute-panel.tsx';
export { CategoryLevelSelect, CategoryPathSelects } from './category-path.tsx';
