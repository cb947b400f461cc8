/** What a product page and its picker of specifications show at one moment. */
export interface PickerView {
  /** The whole address. */
  url: string;
  goodsId: string | null;
  /** Null when the page has none, or several. */
  title: string | null;
  /** Addresses of pictures as the page has them, resolved. */
  main: string[];
  detail: string[];
  attributes: { key: string; value: string }[];
  /** How many buttons look like the one that opens the picker, and how many pickers wait behind it. */
  entries: number;
  hiddenPickers: number;
  /** Null while it is closed. */
  picker: {
    groups: SpecGroup[];
    /** What the page says that is selected. */
    selection: string;
    price: string;
    loading: boolean;
    /** The picture of the selected SKU. */
    picture: string;
  } | null;
  /** Null without a target, or when it isn't there. */
  target: Measured | null;
}

export interface SpecGroup {
  name: string;
  options: { value: string; selected: boolean; disabled: boolean }[];
}

/** What is clicked: the button that opens the picker, or an option. */
export type PickerTarget = { entry: true } | { group: number; value: string };

export interface PickerRequest {
  target: PickerTarget;
  /** Brings the target to the middle of what it scrolls in, because headers and footers cover the edges. */
  scroll: boolean;
}

/** Where the target could be clicked at this moment. */
export interface Measured {
  /** Null while it is covered or out of sight. */
  point: { x: number; y: number } | null;
  /** Changes when the element moves. */
  signature: string;
  /** How far everything around it is scrolled. */
  scrolled: number;
  /** For the message when it never comes to rest. */
  rect: { x: number; y: number; width: number; height: number };
  visibleArea: { left: number; top: number; right: number; bottom: number };
  hit: string | null;
}
