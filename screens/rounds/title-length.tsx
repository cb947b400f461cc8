import { TITLE_LENGTH } from '../../contract/limits.ts';

/** Whoever learns only at the start that a title is too short has to make a copy of the round. */
export function TitleLength({ title }: { title: string }) {
  const { length } = [...title];
  if (length === TITLE_LENGTH) return <span className="hint">{length} 字</span>;
  return (
    <span className="hint" data-warning>
      {length} 字，上架要正好 {TITLE_LENGTH} 字
    </span>
  );
}
