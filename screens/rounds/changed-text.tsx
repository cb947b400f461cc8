interface Props {
  /** The values of a SKU, the empty ones too. */
  before: readonly string[];
  now: readonly string[];
}

/** The texts of a SKU, and those of the product when they are others. */
export function ChangedText(texts: Props) {
  const before = joined(texts.before);
  const now = joined(texts.now);
  return (
    <span>
      {before !== now && <span className="hint">{`${before} → `}</span>}
      {now}
    </span>
  );
}

function joined(values: readonly string[]): string {
  return values.filter(Boolean).join(' / ');
}
