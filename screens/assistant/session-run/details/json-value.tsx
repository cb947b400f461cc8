import { redactSecrets } from '../../../kit/error-text.ts';

/** A line of indented JSON: its name and its value, with the signs around them. */
const FIELD = /^( *")((?:[^"\\]|\\.)*)(": "?)(.*?)("?,?)$/;

/**
 * Indented JSON, for whoever copies it. The signs around names and values have no size, so that the seller reads “分组: 家居”.
 * A value with records or lists inside is shown as it is.
 */
export function JsonValue({ value }: { value: unknown }) {
  const text = redactSecrets(JSON.stringify(value, null, 2));
  const fields = text
    .split('\n')
    .slice(1, -1)
    .map(line => FIELD.exec(line));
  if (
    fields.length === 0 ||
    Object.values(Object(value)).some(part => typeof part === 'object' && part !== null)
  )
    return <div className="json-value">{text}</div>;
  return (
    <div className="json-value json-fields">
      {'{\n'}
      {fields.map(field => {
        const [, before, name, between, content, after] = field ?? [];
        return (
          <span key={name}>
            {before}
            <b>{name}</b>
            {between?.slice(0, 1)}
            <b>{between?.slice(1, 3)}</b>
            {between?.slice(3)}
            <b>{content}</b>
            {after}
            {'\n'}
          </span>
        );
      })}
      {'}'}
    </div>
  );
}
