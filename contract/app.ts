export const APP_TITLE = 'Vendara';

export interface AppInfo {
  name: string;
  version: string;
  /** True only when the program was started with simulated image services. */
  image_simulation: boolean;
}

/** What the page reports when one of its regions fails. */
export interface UiErrorRecord {
  region: string;
  message: string;
  stack: string;
  componentStack: string;
}
