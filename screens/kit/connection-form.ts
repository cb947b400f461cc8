import { followedState } from './followed-state.ts';

/**
 * Whether the form of the Feishu connection is open in the settings. It stays open until what was typed is saved or
 * dropped. Pages that need the connection open it before they lead there.
 */
export const connectionForm = followedState({ open: false });
