import { Alert, Slider } from 'antd';
import { useEffect, useState } from 'react';
import {
  DISPLAY_STEP,
  type DisplayCommand,
  type DisplayState,
  LARGEST_DISPLAY,
  SMALLEST_DISPLAY,
} from '../../../contract/appearance.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { redactSecrets } from '../../kit/error-text.ts';
import { Card } from '../../kit/page/index.ts';
import { failureText } from '../../kit/ui-report.ts';
import './appearance.css';

const TITLE = '显示大小';

const PRESETS = [
  { percent: 90, label: '紧凑' },
  { percent: 100, label: '标准' },
  { percent: 110, label: '较大' },
];

const MARKS = Object.fromEntries([80, 90, 100, 110, 120].map(percent => [percent, `${percent}%`]));

/** Lets the seller choose how large the window is drawn. Keys and mouse wheel change the same value. */
export function DisplaySizeCard() {
  const [applied, setApplied] = useState(100);
  /**
   * The position of the slider while the seller drags it. The window changes only afterwards, because it must not grow
   * under the pointer.
   */
  const [dragged, setDragged] = useState<number | null>(null);
  const [error, setError] = useState('');

  useEffect(() => {
    let shown = true;
    const follow = (state: DisplayState) => {
      if (shown && typeof state.percent === 'number') setApplied(state.percent);
    };
    invokeInBackground('window.display', { action: 'get' }).then(follow, failure => {
      if (shown) setError(failureText(failure));
    });
    const unsubscribe = window.listingApp.onDisplay(follow);
    return () => {
      shown = false;
      unsubscribe();
    };
  }, []);

  async function choose(wanted: number) {
    const command: DisplayCommand = { action: 'set', percent: wanted };
    try {
      const state = await invokeInBackground('window.display', command);
      setApplied(state.percent);
      setError('');
    } catch (failure) {
      setError(failureText(failure));
    }
    setDragged(null);
  }

  const percent = dragged ?? applied;

  return (
    <Card title={TITLE} className="display-card">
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
      <p className="hint">
        整个窗口一起缩放。也可以按住 Ctrl 滚动滚轮，或按 Ctrl +、Ctrl - 调整，Ctrl 0 恢复标准大小。
      </p>
      {error && <Alert type="error" showIcon title={redactSecrets(error)} />}
    </Card>
  );
}
