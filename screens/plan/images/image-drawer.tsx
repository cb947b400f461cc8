import { LeftOutlined, RightOutlined } from '@ant-design/icons';
import { Drawer } from 'antd';
import type { ReactNode } from 'react';
import { ActionButton } from '../../kit/actions/index.ts';
import { StatusTag } from '../../kit/tones.tsx';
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

/** One image in full, with everything that can be done with it. The wall behind it stays usable. */
export function ImageDrawer({ frames, chosen, choose, tag, footer, children }: Props) {
  const place = frames.findIndex(({ id }) => id === chosen);
  const frame = frames[place];
  const step = (label: string, icon: ReactNode, to: number) => (
    <ActionButton
      type="text"
      size="small"
      icon={icon}
      aria-label={label}
      disabled={!frames[to]}
      onClick={() => choose(frames[to]?.id)}
    />
  );
  return (
    <Drawer
      rootClassName="image-drawer"
      open={frame !== undefined}
      size={WIDTH}
      mask={false}
      title={
        frame && (
          <>
            {place + 1}. {frame.name} {typeof tag === 'string' ? <StatusTag status={tag} /> : tag}
          </>
        )
      }
      extra={
        <>
          {step('上一张', <LeftOutlined />, place - 1)}
          {step('下一张', <RightOutlined />, place + 1)}
        </>
      }
      footer={footer}
      onClose={() => choose()}
      destroyOnHidden
    >
      {children}
    </Drawer>
  );
}
