export { type JimengCredential, readCredential } from './credential.ts';
export {
  call,
  ENDPOINT,
  type QueriedTask,
  queried,
  REQ_KEY,
  signed,
  submitted,
  TaskGoneError,
  type VisualAction,
} from './visual-api.ts';
