/*
 * Shows the display size as presets and a slider, and sends each choice to the window through one
 * command. The size shown normally comes from the window: from the answer to a command or from
 * onDisplay, which both pass through follow. Only a drag in progress overrides it. A failure is
 * kept with its command, which decides between a notice with a retry and a plain alert.
 */
import { Alert, Slider } from 'antd';
import { useEffect, useState } from 'react';
import type { DisplayCommand, DisplayState } from '../../../contract/appearance.ts';
import { DISPLAY_STEP, LARGEST_DISPLAY, SMALLEST_DISPLAY } from '../../../contract/limits.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { Card, FailedNotice } from '../../kit/page/index.ts';
import { failureText } from '../../kit/ui-report.ts';
import './appearance.css';

const TITLE = '显示大小';

const PRESETS = [
  { percent: 90, label: '紧凑' },
  { percent: 100, label: '标准' },
  { percent: 110, label: '较大' },
];

/**
 * Gives the slider its labels by position, such as 80 with "80%".
 */
const MARKS = Object.fromEntries([80, 90, 100, 110, 120].map(percent => [percent, `${percent}%`]));

/** Lets the seller choose how large the window is drawn. Keys and mouse wheel change the same value. */
export function DisplaySizeCard() {
  // 100 stands in until the first answer arrives.
  const [applied, setApplied] = useState(100);
  /**
   * The position of the slider while the seller drags it. The window changes only afterwards, because it must not grow
   * under the pointer.
   */
  const [dragged, setDragged] = useState<number | null>(null);
  const [failure, setFailure] = useState<{ reason: string; command: DisplayCommand } | null>(null);

  // An answer without a numeric percent leaves the last known size in place.
  const follow = ({ percent }: DisplayState) => {
    if (typeof percent === 'number') setApplied(percent);
  };
  // It catches its own failures, so callers may drop the promise with void.
  async function send(command: DisplayCommand) {
    try {
      follow(await invokeInBackground('window.display', command));
      setFailure(null);
    } catch (error) {
      setFailure({ reason: failureText(error), command });
    }
    // This comes after the answer on purpose. If the seller drags from 100 to 110, the slider
    // stays at 110 while the command runs, then shows the applied size. After a refusal it returns
    // to 100.
    setDragged(null);
  }
  // Asks once for the current size and then follows changes made elsewhere, such as with the keys.
  // The function returned by onDisplay is the effect's cleanup.
  useEffect(() => {
    void send({ action: 'get' });
    return window.listingApp.onDisplay(follow);
  }, []);
  const choose = (percent: number) => send({ action: 'set', percent });

  // The presets, the number and the slider all use this value, so they agree during a drag as
  // well.
  const percent = dragged ?? applied;

  return (
    <Card
      title={TITLE}
      note="按住 Ctrl 滚动滚轮也可以调整，按 Ctrl 0 恢复标准大小。"
      className="display-card"
    >
      <div className="display-row">
        {/* biome-ignore lint/a11y/useSemanticElements: a fieldset brings a frame and a legend of its own */}
        <div role="group" aria-label="常用显示大小" className="controls display-presets">
          {PRESETS.map(preset => (
            <ActionButton
              key={preset.percent}
              uiRole="normal"
              aria-pressed={preset.percent === percent}
              onClick={() => void choose(preset.percent)}
            >
              {`${preset.label}（${preset.percent}%）`}
            </ActionButton>
          ))}
          <output className="display-value">{percent}%</output>
        </div>
        <Slider
          ariaLabelForHandle={TITLE}
          min={SMALLEST_DISPLAY}
          max={LARGEST_DISPLAY}
          step={DISPLAY_STEP}
          marks={MARKS}
          value={percent}
          tooltip={{ formatter: value => `${value}%` }}
          onChange={setDragged}
          onChangeComplete={value => void choose(value)}
        />
      </div>
      {failure?.command.action === 'get' && (
        <FailedNotice
          title="没能读到显示大小"
          reason={failure.reason}
          retry={() => void send(failure.command)}
        />
      )}
      {failure?.command.action === 'set' && (
        <Alert
          className="alert-line"
          type="error"
          showIcon
          title="显示大小没有改变"
          description={userErrorText(failure.reason)}
        />
      )}
    </Card>
  );
}
