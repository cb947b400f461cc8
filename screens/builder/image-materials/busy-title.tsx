/** A title that says when an action keeps the controls below it from being used. */
export function BusyTitle({ text, busy }: { text: string; busy: boolean }) {
  return (
    <>
      {text}
      <span className="image-busy" role="status">
        {busy && '正在处理…'}
      </span>
    </>
  );
}
