import { AutoComplete, Input } from 'antd';
import { type ChangeEvent, type CompositionEvent, type KeyboardEvent, useState } from 'react';
import type { useTypedText } from '../../kit/typed-text.ts';

interface Props {
  label: string;
  placeholder: string;
  disabled: boolean;
  suggestions: string[];
  typed: ReturnType<typeof useTypedText>;
}

/** A text field with a list of suggestions. Any other text is allowed too. A chosen suggestion is sent at once. */
export function SuggestedInput({ label, placeholder, disabled, suggestions, typed }: Props) {
  // The text that was typed since the list was opened, without a word that the input method hasn't finished.
  const [filter, setFilter] = useState('');
  const wanted = filter.toLowerCase();
  const found = suggestions.filter(value => value.toLowerCase().includes(wanted));
  // A list that offers only what was typed would cover the fields below.
  const options = found.length === 1 && found[0] === filter ? [] : found;

  return (
    <AutoComplete
      className="attribute-input"
      value={typed.value}
      options={options.map(value => ({ value }))}
      showSearch={{ filterOption: false }}
      defaultActiveFirstOption={false}
      disabled={disabled}
      onOpenChange={open => !open && setFilter('')}
      onSelect={(value: string) => {
        typed.onChange({ target: { value } });
        typed.onBlur();
      }}
      onKeyDown={typed.onKeyDown}
    >
      <Input
        aria-label={label}
        placeholder={placeholder}
        value={typed.value}
        onChange={(event: ChangeEvent<HTMLInputElement>) => {
          typed.onChange(event);
          if (!(event.nativeEvent as InputEvent).isComposing) setFilter(event.target.value);
        }}
        onBlur={typed.onBlur}
        onPaste={typed.onPaste}
        onCompositionStart={typed.onCompositionStart}
        onCompositionEnd={(event: CompositionEvent<HTMLInputElement>) => {
          typed.onCompositionEnd(event);
          setFilter(event.currentTarget.value);
        }}
        onKeyDown={leaveWithTab}
      />
    </AutoComplete>
  );
}

/** The open list would handle Tab itself, and the focus would stay in the field. */
function leaveWithTab(event: KeyboardEvent): void {
  if (event.key === 'Tab') event.stopPropagation();
}
