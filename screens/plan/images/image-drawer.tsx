import { LeftOutlined, RightOutlined } from '@ant-design/icons';
import { Button, Drawer } from 'antd';
import { type ReactNode, useEffect } from 'react';
import { useFocusInPlace } from '../../kit/actions/index.ts';
import { StatusTag } from '../../kit/state-colors.tsx';
import type { WallFrame } from './wall.tsx';

interface Props {
  /** All images on the wall, in their order. */
  frames: WallFrame[];
  /** The id of the one that is shown. Without one, the drawer is closed. */
  chosen?: string;
  choose(id?: string): void;
  /** How far the image is, such as “未制作”. */
  tag?: ReactNode;
  footer?: ReactNode;
  children: ReactNode;
}

const WIDTH = 440;

const STEPS: Partial<Record<string, number>> = { ArrowLeft: -1, ArrowRight: 1 };
/** Where the arrow keys have a use of their own. */
const USES_ARROWS = 'input, textarea, [role=menu], [role=radiogroup], .ant-modal-wrap, .ant-image-preview';

/** One image in full, with everything that can be done with it. The wall behind it stays usable. */
export function ImageDrawer({ frames, chosen, choose, tag, footer, children }: Props) {
  const all = frames.flatMap((image, index) =>
    [image, ...(image.parts ?? [])].map(frame => ({ frame, number: index + 1 })),
  );
  const place = all.findIndex(({ frame }) => frame.id === chosen);
  const { frame, number } = all[place] ?? {};
  const [before, after] = [all[place - 1]?.frame, all[place + 1]?.frame];
  // Most of its buttons settle something, and go with it.
  const panel = useFocusInPlace('image-drawer');

  useEffect(() => {
    if (!frame) return;
    const turn = (event: KeyboardEvent) => {
      const { key, target, altKey, ctrlKey, metaKey, shiftKey } = event;
      const next = { '-1': before, '1': after }[String(STEPS[key])];
      if (!next || altKey || ctrlKey || metaKey || shiftKey) return;
      if (target instanceof Element && target.closest(USES_ARROWS)) return;
      event.preventDefault();
      choose(next.id);
    };
    document.addEventListener('keydown', turn);
    return () => document.removeEventListener('keydown', turn);
  });
  useEffect(() => {
    if (chosen) chosenFrame()?.scrollIntoView({ block: 'nearest' });
  }, [chosen]);

  const step = (label: string, icon: ReactNode, to?: WallFrame) => (
    // The ends of the wall need no words. A tooltip there would also take the Escape that is meant for the drawer.
    <Button
      type="text"
      size="small"
      icon={icon}
      aria-label={label}
      disabled={!to}
      onClick={() => choose(to?.id)}
    />
  );
  return (
    <Drawer
      rootClassName="image-drawer"
      panelRef={panel}
      open={frame !== undefined}
      size={WIDTH}
      mask={false}
      title={
        frame && (
          <>
            <span title={frame.name}>
              {number}. {frame.name}
            </span>
            {typeof tag === 'string' ? <StatusTag status={tag} /> : tag}
          </>
        )
      }
      extra={
        <div className="controls">
          {step('上一张', <LeftOutlined />, before)}
          {step('下一张', <RightOutlined />, after)}
        </div>
      }
      footer={footer}
      // The seller may have gone on to another image since.
      focusable={{ focusTriggerAfterClose: false }}
      onClose={() => {
        // The seller goes on there.
        chosenFrame()?.focus();
        choose();
      }}
      destroyOnHidden
    >
      {children}
    </Drawer>
  );
}

/** On the wall. */
function chosenFrame(): HTMLElement | null {
  return document.querySelector('.image-frame[aria-pressed=true]');
}
