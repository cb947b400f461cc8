import { ArrowRightOutlined } from '@ant-design/icons';
import { useState } from 'react';
import { RunButton } from '../../kit/actions/index.ts';
import { untilLeft } from '../open-product/until-left.ts';
import type { Editor } from './editor.ts';
import { nextSteps, type Step, type Steps } from './next-step.ts';

interface Props {
  editor: Editor;
  isAlone?: boolean;
  /** The page has a more important step elsewhere. */
  isSecond?: boolean;
  /** Takes over what stands on the page, before the main step. Answers false when the seller has to look at it first. */
  finishPage?(): Promise<boolean>;
}

/** The main button of the plan's page and of the plan editor. There, it stands beside the other step and what follows. */
export function StepButtons({ editor, isAlone = false, isSecond = false, finishPage }: Props) {
  const { product, state } = editor;
  // While a step is taken, the button keeps its name, although the product is changing.
  const [taken, keep] = useState<Steps>();
  const steps = taken ?? nextSteps(editor);
  const { hint, main, second } = steps;
  const button = ({ label, isOnward, take }: Step) => ({
    ...(isOnward && { icon: <ArrowRightOutlined /> }),
    disabled: state.work !== null,
    disabledReason: '正在处理，请稍候',
    children: label,
    run: async () => {
      keep(steps);
      try {
        if (!finishPage || (await finishPage())) await untilLeft(product, take);
      } finally {
        keep(undefined);
      }
    },
  });
  return (
    <>
      {!isAlone && <span className="plan-editor-hint">{hint}</span>}
      {!isAlone && second && <RunButton {...button(second)} />}
      <RunButton {...button(main)} {...(!isSecond && { type: 'primary', uiRole: 'primary' })} />
    </>
  );
}
