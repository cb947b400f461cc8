import type { Ref } from 'react';

interface Props {
  ref: Ref<HTMLInputElement>;
  name: string;
  accept: string;
  take(files: File[]): unknown;
}

/** Nobody sees it. A button opens the dialog for files with its `click()`. */
export function FilePicker({ ref, name, accept, take }: Props) {
  return (
    <input
      ref={ref}
      type="file"
      multiple
      accept={accept}
      hidden
      aria-label={name}
      onChange={({ target }) => {
        void take([...(target.files ?? [])]);
        // The same files can be chosen again.
        target.value = '';
      }}
    />
  );
}
