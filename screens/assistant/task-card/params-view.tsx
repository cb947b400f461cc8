/*
 * Draws a value of any depth, and makes it editable when a change handler is given. Lists and
 * records draw their parts through the same component, each wrapping the handler so that a change
 * deep inside comes out at the top as a new whole value. At the end of each path stands plain
 * text, a choice or a text field. References to earlier results and masked values get no field, so
 * they go back out untouched.
 */
import { Input, Select } from 'antd';
import { PALETTE_NAMES } from '../../../contract/appearance.ts';
import { STEP_PAGES, STEP_PALETTES } from '../../../contract/commander.ts';
import { HIDDEN } from '../../../contract/mask-secrets.ts';
import { PAGE_NAMES } from '../../../contract/pages.ts';
import { asText, isRecord } from '../../../contract/payload.ts';
import { localizePayload, maskPayload } from '../../kit/payload-text.ts';
import { StatusTag } from '../../kit/state-colors.tsx';
import { useTypedText } from '../../kit/typed-text.ts';
import { agentStepLabels, paramLabel } from './labels.ts';
import './params-view.css';

interface Props {
  value: unknown;
  /** Without it, the parameters are only shown. */
  onChange?(value: unknown): void;
  disabled?: boolean;
  /** Shows the keys as they are. The columns of a table have names of their own. */
  originalFields?: boolean;
  /** The parameter's key, and its name for the seller. */
  field?: { key: string; label: string };
}

interface Choice {
  value: unknown;
  label: string;
}

const YES_OR_NO: readonly Choice[] = [
  { value: true, label: '是' },
  { value: false, label: '否' },
];

/** Parameters that only have certain values. */
const CHOICES: Readonly<Record<string, readonly Choice[]>> = {
  // The other name of a page is for older tasks.
  page: STEP_PAGES.filter(page => page !== 'commander').map(value => ({ value, label: PAGE_NAMES[value] })),
  theme: STEP_PALETTES.map(value => ({ value, label: PALETTE_NAMES[value] })),
};

/** What a step is told to do. Each value keeps its kind when the seller changes it. */
export function AgentParamsView(props: Props) {
  const { value, onChange, field, originalFields } = props;
  if (Array.isArray(value)) return <ParamList {...props} value={value} />;
  if (isRecord(value)) {
    // Checked ahead of the table: a record with `$ref` stands for a result that isn't there yet.
    // Other keys beside it are not shown, but they stay in the value.
    if ('$ref' in value)
      return <StatusTag kind="info">接收前一步结果：{asText(maskPayload(value.$ref))}</StatusTag>;
    return <ParamTable {...props} value={value} />;
  }
  const shown = maskPayload(value);
  // A secret stays as it is: nobody could see what they change.
  if (!onChange || shown !== value) return <span>{valueText(shown, originalFields ? '' : field?.key)}</span>;
  return <ParamField {...props} onChange={onChange} />;
}

/**
 * `view` takes `field` along, so the members of a list have the name and the choices of the list's
 * own key.
 */
function ParamList({ value, onChange, ...view }: Props & { value: unknown[] }) {
  // Told apart from a list that has members but shows little.
  if (value.length === 0) return <span>—</span>;
  return (
    <div className="param-list">
      {value.map((member, index) => (
        <AgentParamsView
          key={index}
          {...view}
          value={member}
          onChange={onChange && (changed => onChange(value.with(index, changed)))}
        />
      ))}
    </div>
  );
}

function ParamTable({ value, onChange, ...view }: Props & { value: Record<string, unknown> }) {
  // Only an empty record inside another one gets the dash. At the top there is no `field`, and an
  // empty table is drawn.
  if (Object.keys(value).length === 0 && view.field) return <span>—</span>;
  // Masked as a whole, so that the masking gets the keys too, which a part alone doesn't have.
  // Changes are spread over `value` and never over this copy, or the mask would be saved in place
  // of the secret.
  const masked = maskPayload(value) as typeof value;
  return (
    <dl className="param-table">
      {Object.entries(value).map(([key, part], index) => {
        // Below a key named `fields`, names are shown as they are at every depth, since the flag
        // is handed down.
        const label = view.originalFields ? key : paramLabel(key, index);
        return (
          <div key={key}>
            <dt>{label}</dt>
            <dd>
              {masked[key] === HIDDEN ? (
                HIDDEN
              ) : (
                <AgentParamsView
                  {...view}
                  value={part}
                  originalFields={view.originalFields || key === 'fields'}
                  field={{ key, label }}
                  onChange={onChange && (changed => onChange({ ...value, [key]: changed }))}
                />
              )}
            </dd>
          </div>
        );
      })}
    </dl>
  );
}

function ParamField({ value, onChange, disabled, field }: Props & Required<Pick<Props, 'onChange'>>) {
  // A value that isn't among the choices of its key gets a text field, so that it stays visible
  // and can be corrected.
  const choices = choicesFor(value, field?.key);
  if (choices)
    return (
      <Select
        aria-label={field?.label}
        value={value}
        disabled={disabled}
        options={[...choices]}
        onChange={onChange}
      />
    );
  return <TextField label={field?.label ?? ''} value={value} disabled={disabled} change={onChange} />;
}

interface TextFieldProps {
  id?: string;
  label: string;
  value: unknown;
  disabled?: boolean;
  change(value: unknown): void;
}

/** A text or a number. */
export function TextField({ id, label, value, disabled, change }: TextFieldProps) {
  const text = asText(value);
  // The present value decides the kind: 12.5 is read back as a number, while `A` replaced by 15
  // becomes the text "15". `null` becomes text once something is typed.
  const typed = useTypedText({
    value: text,
    sentence: typeof value !== 'number',
    send: typed => change(typeof value === 'number' ? readNumber(typed, label) : typed),
  });
  const field = { ...typed, id, disabled, 'aria-label': label };
  // In a field with one line, the others would be lost.
  return text.includes('\n') ? <Input.TextArea {...field} autoSize={{ maxRows: 8 }} /> : <Input {...field} />;
}

function readNumber(typed: string, label: string): number {
  const number = Number(typed);
  // Blank text needs its own check, because `Number('')` is 0 and would pass. `Infinity` is
  // refused too. The throw comes before `change`, so the former number stays.
  if (typed.trim() === '' || !Number.isFinite(number)) throw new Error(`${label}请填写数字`);
  return number;
}

function choicesFor(value: unknown, key = ''): readonly Choice[] | undefined {
  // Booleans have their choices whatever the key; other values need a key with an entry. With the
  // empty default key only booleans match.
  const choices = typeof value === 'boolean' ? YES_OR_NO : CHOICES[key];
  return choices?.some(choice => choice.value === value) ? choices : undefined;
}

/** The value in the seller's words. */
function valueText(value: unknown, key = ''): string {
  // With original field names the key comes in empty, so neither the choices of a key nor the
  // action names apply, and a text that only looks like one stays as it is.
  const choice = choicesFor(value, key)?.find(choice => choice.value === value);
  if (choice) return choice.label;
  const text = asText(value);
  if (text === '') return '—';
  if (key === 'action' && agentStepLabels[text]) return agentStepLabels[text];
  // Wrapped in a record so that the wording can depend on the key. Taken out by position, so it
  // doesn't matter whether the key was put into words as well.
  return asText(Object.values(localizePayload({ [key]: text }) as object)[0]);
}
