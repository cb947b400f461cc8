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

/** The longest texts in such a report. The host refuses a report with a longer one. */
export const UI_ERROR_LIMITS: Readonly<Record<keyof UiErrorRecord, number>> = {
  region: 160,
  message: 20_000,
  stack: 20_000,
  componentStack: 20_000,
};
