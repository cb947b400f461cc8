import { DownOutlined } from '@ant-design/icons';
import type { MenuProps } from 'antd';
import type { Ref } from 'react';
import type { PhotoRole } from '../../../contract/products/photo-roles.ts';
import { MenuButton } from '../../kit/actions/index.ts';
import { PhotoThumb } from './photo-thumb.tsx';
import { ROLES } from './roles.ts';
import './photos.css';

interface Props {
  ref?: Ref<HTMLLIElement>;
  /** From 1. */
  position: number;
  name: string;
  /** A small version. Undefined as long as there is none, and empty when the photo can't be shown. */
  preview: string | undefined;
  /** Undefined when nobody has said what the photo is for. */
  role: PhotoRole | undefined;
  /** What stands there then. */
  withoutRole: string;
  /** Those that the seller can choose. */
  roles?: readonly PhotoRole[];
  setRole(role: PhotoRole): void;
  /** What else can be done with the photo, by the item's key. */
  actions?: { items: NonNullable<MenuProps['items']>; take(key: string): void };
  /** Why the seller should look at the photo, in a word or two. */
  remark: string;
  /** The SKUs in the photo. */
  skus: string;
  disabled: boolean;
  enlarge(): void;
}

/** A photo of a product, and what it is used for. */
export function PhotoTile(props: Props) {
  const { ref, position, name, preview, role, withoutRole, setRole, actions, remark, skus, disabled } = props;
  const { roles = Object.keys(ROLES) as PhotoRole[], enlarge } = props;
  const menu: MenuProps = {
    items: [
      {
        type: 'group',
        label: '这张照片用来',
        children: roles.map(key => ({ key, label: ROLES[key].long })),
      },
      ...(actions ? [{ type: 'divider' as const }, ...actions.items] : []),
    ],
    selectable: true,
    selectedKeys: role ? [role] : [],
    onClick({ key }) {
      if (Object.hasOwn(ROLES, key)) setRole(key as PhotoRole);
      else actions?.take(key);
    },
  };
  return (
    <li ref={ref} className="photo-tile" data-main={role === 'product_primary'}>
      <PhotoThumb position={position} name={name} preview={preview} enlarge={enlarge} />
      <MenuButton
        type="text"
        size="small"
        icon={<DownOutlined />}
        iconPlacement="end"
        aria-label={`第${position}张照片的用途`}
        disabled={disabled || preview === undefined}
        menu={menu}
      >
        {role ? ROLES[role].short : withoutRole}
      </MenuButton>
      <small className={remark && 'photo-remark'} title={skus}>
        {remark || skus}
      </small>
    </li>
  );
}
