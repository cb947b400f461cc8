import './write-jobs.css';

export { CurrentWork } from './current-work.tsx';
export { AgentSessionRunView } from './run-view.tsx';
