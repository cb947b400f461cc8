import { useRef } from 'react';
import { ActionButton, type ActionButtonProps } from './button.tsx';

interface Props extends Omit<ActionButtonProps, 'onClick'> {
  /** Those of the files that the system's dialog offers, such as `png`. */
  extensions: readonly string[];
  /** Takes the files that the seller has chosen. */
  choose(files: File[]): Promise<void>;
}

/** Lets the seller choose files on this computer. */
export function FilesButton({ extensions, choose, ...button }: Props) {
  const field = useRef<HTMLInputElement>(null);
  return (
    <>
      <ActionButton {...button} onClick={() => field.current?.click()} />
      <input
        ref={field}
        type="file"
        multiple
        accept={extensions.map(extension => `.${extension}`).join()}
        hidden
        onChange={({ target }) => {
          void choose([...(target.files ?? [])]);
          // The same files can be chosen again.
          target.value = '';
        }}
      />
    </>
  );
}
