import { maskSecrets } from '../../contract/mask-secrets.ts';

/** What another program has answered, word for word but for its secrets. Few sellers want to read it, so it is folded. */
export function OriginalText({ children }: { children: string }) {
  return (
    <details className="original-text">
      <summary>查看原始信息</summary>
      <pre>{maskSecrets(children)}</pre>
    </details>
  );
}
