import { redactSecrets } from '../../../kit/error-text.ts';

/** A name and its value on a line of indented JSON, with the signs around them. Those of a record inside stand further in. */
const FIELD = /^( {2}")((?:[^"\\]|\\.)*)(")(: )("?)(.*?)("?,?)$/;

/**
 * Indented JSON, for whoever copies it. The signs around names and values have no size, so that the seller reads “分组: 家居”.
 * A value with records or lists inside is shown as it is.
 */
export function JsonValue({ value }: { value: unknown }) {
  const text = redactSecrets(JSON.stringify(value, null, 2));
  const lines = text.split('\n').slice(1, -1);
  const fields = lines.map(line => FIELD.exec(line));
  if (fields.length === 0 || !fields.every(field => field !== null))
    return <div className="json-value">{text}</div>;
  return (
    <div className="json-value json-fields">
      {'{\n'}
      {fields.map(([line, before, name, end, colon, begin, content, after]) => (
        <span key={line}>
          {before}
          <b>{name}</b>
          {end}
          <b>{colon}</b>
          {begin}
          <b>{content}</b>
          {after}
          {'\n'}
        </span>
      ))}
      {'}'}
    </div>
  );
}
