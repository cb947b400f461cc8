export { TaskDetailsDrawer } from './details-drawer.tsx';
