import { TITLE_LENGTH } from '../../../../contract/limits.ts';

interface Props {
  title: string;
  /** Only the numbers. */
  short?: boolean;
}

/** How long a title is, and what is missing until it has the right length. */
export function TitleCount({ title, short }: Props) {
  const { length } = [...title.trim()];
  const missing = TITLE_LENGTH - length;
  return (
    <span className="copy-count" data-off={missing !== 0 || undefined}>
      {length}/{TITLE_LENGTH}
      {!short && missing > 0 && ` · 还差 ${missing} 个字`}
      {!short && missing < 0 && ` · 多了 ${-missing} 个字`}
    </span>
  );
}
