/*
 * Turns the settings of a brief into labelled inputs that share one set of props. Each field reads
 * its value from the settings and sends back only the part that changed, so the caller has to
 * merge it. Texts and numbers go through the typed-text helpers, whereas choices and lists change
 * the brief at once. Larger fields are built from smaller ones: the row gives the visible label,
 * and the short inputs inside it carry their own accessible names.
 */
import { Checkbox, Input, Radio, Select } from 'antd';
import { type ReactNode, useId } from 'react';
import {
  BRIEF_CHOICES,
  type BriefChoice,
  type BriefMode,
  type BriefNumber,
  type ImagePromptSettings,
  LEFT_OPEN,
  NOT_NEEDED,
} from '../../../contract/images/image-prompt-form.ts';
import { LARGEST_BRIEF_NUMBER, LONGEST_BRIEF_TEXT } from '../../../contract/limits.ts';
import { typedPositiveCount } from '../../kit/typed-counts.ts';
import { TypedInput } from '../../kit/typed-input.tsx';
import { useTypedText } from '../../kit/typed-text.ts';
import { type AskedText, textsOf } from './texts.ts';

/** What the fields of a brief need. */
export interface BriefFields {
  /**
   * Also picks the label and example of a text, which can differ between kinds of brief.
   */
  mode: BriefMode;
  values: ImagePromptSettings;
  /**
   * Takes only the fields that change. The others must stay as they are.
   */
  change(part: Partial<ImagePromptSettings>): void;
  locked: boolean;
}

/** A label on the left, and what belongs to it on the right. */
export function FieldRow({ label, children }: { label: string; children: ReactNode }) {
  // Ties the visible label to the group, so that it is announced for all the fields in the row.
  const id = useId();
  return (
    // biome-ignore lint/a11y/useSemanticElements: A fieldset can't place its legend beside its fields.
    <div className="image-brief-row" role="group" aria-labelledby={id}>
      <span id={id}>{label}</span>
      <div className="controls">{children}</div>
    </div>
  );
}

interface TextProps {
  label: string;
  example: string;
  value: string;
  disabled: boolean;
  /**
   * The general limit for brief texts applies when this is left out.
   */
  maxLength?: number;
  rows?: number;
  send(text: string): void;
}

/** A text that can have several lines. The field grows with it. */
export function LongText({ label, example, value, disabled, maxLength, rows = 1, send }: TextProps) {
  const id = useId();
  // Enter begins another line.
  const { onKeyDown: _, ...typed } = useTypedText({ value, send, sentence: true });
  return (
    <div className="image-brief-row">
      <label htmlFor={id}>{label}</label>
      <div>
        <Input.TextArea
          {...typed}
          id={id}
          autoSize={{ minRows: rows, maxRows: 6 }}
          placeholder={example}
          maxLength={maxLength ?? LONGEST_BRIEF_TEXT}
          disabled={disabled}
        />
        <p className="hint">{example}</p>
      </div>
    </div>
  );
}

type FieldProps = BriefFields & { field: AskedText };

/**
 * The remaining props are spread after the looked-up texts, so an example that is passed in
 * replaces the usual one, while the label stays.
 */
export function BriefText({
  field,
  mode,
  values,
  change,
  locked,
  ...others
}: FieldProps & { example?: string }) {
  return (
    <LongText
      {...textsOf(field, mode)}
      {...others}
      value={values[field] ?? ''}
      disabled={locked}
      send={text => change({ [field]: text })}
    />
  );
}

/** A short text in the row of another field. */
export function ShortText({ field, mode, values, change, locked }: FieldProps) {
  // The row has no room for a label or a hint, so the label becomes the accessible name and the
  // example serves as placeholder and tooltip.
  const { label, example } = textsOf(field, mode);
  return (
    <TypedInput
      className="image-brief-short"
      aria-label={label}
      placeholder={example}
      title={example}
      maxLength={LONGEST_BRIEF_TEXT}
      value={values[field] ?? ''}
      disabled={locked}
      send={text => change({ [field]: text })}
    />
  );
}

export function NumberField({
  field,
  label,
  values,
  change,
  locked,
}: BriefFields & { field: BriefNumber; label: string }) {
  // The number is stored only after both checks. An error thrown here leaves the brief unchanged,
  // and the largest number itself is still accepted.
  const send = (text: string) => {
    const number = typedPositiveCount(text, label);
    if (number > LARGEST_BRIEF_NUMBER) throw new Error(`${label}最大 ${LARGEST_BRIEF_NUMBER}`);
    change({ [field]: number });
  };
  return (
    <TypedInput
      className="image-brief-number"
      aria-label={label}
      inputMode="numeric"
      value={String(values[field])}
      disabled={locked}
      send={send}
    />
  );
}

/** Several can be ticked, but whoever leaves it open wants none of the others. */
export function Choices({ field, values, change, locked }: BriefFields & { field: BriefChoice }) {
  const chosen = values[field];
  const options: readonly string[] = BRIEF_CHOICES[field];
  // With A and B ticked, ticking the open choice leaves only that one. Ticking A afterwards
  // removes the open choice and gives just A. Unticking A then gives an empty list.
  const toggle = (option: string) => {
    const isAlone = (choice: string) => choice === LEFT_OPEN || choice === NOT_NEEDED;
    if (chosen.includes(option)) change({ [field]: chosen.filter(choice => choice !== option) });
    else if (isAlone(option)) change({ [field]: [option] });
    else change({ [field]: [...chosen.filter(choice => !isAlone(choice)), option] });
  };
  // An empty list shows the open choice as ticked, so the seller never sees a row without a tick.
  return options.map(option => (
    <Checkbox
      key={option}
      checked={chosen.length > 0 ? chosen.includes(option) : option === LEFT_OPEN}
      disabled={locked}
      onChange={() => toggle(option)}
    >
      {option}
    </Checkbox>
  ));
}

interface OneOfProps {
  label: string;
  options: readonly string[];
  value: string;
  disabled: boolean;
  choose(option: string): void;
}

/**
 * The options are copied because the radio group gets a mutable array, while the callers pass
 * read-only ones.
 */
export function OneOf({ label, options, value, disabled, choose }: OneOfProps) {
  return (
    <Radio.Group
      aria-label={label}
      options={[...options]}
      value={value}
      disabled={disabled}
      onChange={({ target }) => choose(target.value)}
    />
  );
}

interface OwnWordsProps extends FieldProps {
  field: 'platform' | 'style';
  options: readonly string[];
  /** Opens the text field beside the list. */
  own: string;
}

/** A list whose last entry lets the seller say it in their own words. */
export function OneOfOrOwn({ options, own, ...props }: OwnWordsProps) {
  const { field, mode, values, change, locked } = props;
  const { label } = textsOf(field, mode);
  const value = values[field] ?? '';
  // Choosing the last entry stores an empty text, which isn't among the options and so opens the
  // text field. A saved value that the list doesn't know appears there too, instead of being lost.
  // The label of the last entry itself is never stored.
  const isOwn = !options.includes(value);
  return (
    <FieldRow label={label}>
      <Select
        className="image-brief-list"
        aria-label={label}
        options={[...options, own].map(option => ({ value: option, label: option, title: option }))}
        value={isOwn ? own : value}
        disabled={locked}
        onChange={option => change({ [field]: option === own ? '' : option })}
      />
      {isOwn && <ShortText {...props} />}
    </FieldRow>
  );
}
