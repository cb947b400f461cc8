/*
 * Shows the photos that a product's images are made from and lets the seller change their roles
 * and their binding to SKUs. The tiles, the lists by use and the rows for SKUs all work on the
 * same photos from the props, and changes go through the functions in change-photos, not through
 * the draft. Nothing chosen is stored here, only whether the lists by use are unfolded. The
 * helpers at the end give photo fields, here and in the neighbouring forms, the same labels.
 */
import { DownOutlined, PlusOutlined, UploadOutlined } from '@ant-design/icons';
import { Select } from 'antd';
import { type ReactNode, useState } from 'react';
import type { ImageDraft, PlanMaterial } from '../../../../contract/images/plan-draft.ts';
import type { PhotoRole } from '../../../../contract/products/photo-roles.ts';
import { showsProduct } from '../../../../contract/products/photos.ts';
import { skuLabel } from '../../../../contract/skus/shown-name.ts';
import { ActionButton, RunButton } from '../../../kit/actions/index.ts';
import { LoadingState } from '../../../kit/page/index.ts';
import type { OpenProduct, PlannedJob } from '../../open-product/index.ts';
import {
  addPhotoOfSku,
  addPhotos,
  addPhotoWithRole,
  choosePhoto,
  removePhotoOfSku,
  setRoles,
} from '../../photos/change-photos.ts';
import { PhotoTiles } from '../../photos/photo-tiles.tsx';
import { ROLES } from '../../photos/roles.ts';
import { distinctNames } from '../../photos/sku-names.ts';
import { picturesOfSkus } from '../../photos/skus-without-photo.ts';
import { ProductPhoto } from '../../photos/small-pictures.tsx';

/** What the parts of the planned images get. */
export interface SuiteProps {
  /**
   * Photos are changed through this object, so the parts need no callbacks for it.
   */
  product: OpenProduct;
  job: PlannedJob;
  draft: ImageDraft;
  /** Undefined until they have been read. */
  photos: PlanMaterial[] | undefined;
  editable: boolean;
}

/** The photos that the images are made from: what each of them shows, and which one shows each SKU. */
export function SuitePhotos({ product, job, photos, editable }: SuiteProps) {
  const [byUse, showByUse] = useState(false);
  // An empty list is not the same as an unread one: it gets past this line and shows the button
  // for adding photos. The state is declared above because hooks have to run in the same order at
  // each render.
  if (!photos) return <LoadingState text="正在读取照片…" />;
  const { skus = [] } = job.form;
  // Leads from the id of a SKU to its photo. A SKU without one has no entry, so the size gives the
  // count in the heading, such as 3/5 when two of five lack a photo.
  const pictures = picturesOfSkus(job, photos);
  // Made from all SKUs together, since a name can only be told apart by knowing the others.
  const names = distinctNames(skus);
  return (
    <div className="suite-photos">
      <div>
        <h3>
          照片 <small>点照片下的用途可以更改</small>
        </h3>
        <PhotoTiles product={product} job={job} photos={photos} editable={editable}>
          <li className="photo-tile">
            <RunButton
              type="dashed"
              className="photo-thumb"
              icon={<PlusOutlined />}
              disabled={!editable}
              run={() => addPhotos(product)}
            >
              添加照片
            </RunButton>
          </li>
        </PhotoTiles>
        <div className="suite-by-use">
          按用途选择
          <ActionButton
            type="text"
            size="small"
            icon={null}
            aria-expanded={byUse}
            onClick={() => showByUse(!byUse)}
          >
            {byUse ? '收起' : '展开'}
          </ActionButton>
        </div>
        {byUse && <PhotosByUse product={product} photos={photos} editable={editable} />}
      </div>
      {skus.length > 0 && (
        <div>
          <h3>
            SKU照片{' '}
            <small>
              {pictures.size}/{skus.length}
            </small>
          </h3>
          <ul className="suite-sku-photos">
            {skus.map(sku => {
              // Undefined both for the small picture, which then says 缺照片, and for the field,
              // which then shows its placeholder.
              const picture = pictures.get(sku.id);
              const name = names.get(sku.id);
              // Clearing the field hands over no id, and that is what separates removing the photo
              // of a SKU from choosing another one. Both concern this SKU alone.
              return (
                <li key={sku.id}>
                  <ProductPhoto
                    photo={picture}
                    size={44}
                    missing={picture === undefined ? '缺照片' : undefined}
                  />
                  <span title={skuLabel(sku)}>{name}</span>
                  <Select
                    aria-label={`SKU主体 ${name}`}
                    size="small"
                    placeholder="选择该SKU使用的真实主体图；可清除"
                    allowClear
                    suffixIcon={<DownOutlined />}
                    disabled={!editable}
                    value={picture?.asset_id}
                    options={photos.filter(showsProduct).map(photoOption)}
                    onChange={id =>
                      void (id ? choosePhoto(product, id, [sku.id]) : removePhotoOfSku(product, sku.id))
                    }
                  />
                  <RunButton
                    type="text"
                    size="small"
                    icon={<UploadOutlined />}
                    aria-label={`重新上传并绑定此SKU ${name}`}
                    title="重新上传并绑定此SKU"
                    disabled={!editable}
                    run={() => addPhotoOfSku(product, sku.id)}
                  />
                </li>
              );
            })}
          </ul>
        </div>
      )}
    </div>
  );
}

/**
 * The first role of each entry is the one that newly chosen or uploaded photos get; the others
 * only decide which photos count as members. The type therefore demands at least one role. The
 * primary photo belongs to neither list and isn't offered, so it can't lose its role here.
 */
const USES: { name: string; placeholder: string; roles: [usual: PhotoRole, ...PhotoRole[]] }[] = [
  {
    name: '辅助素材集合',
    placeholder: '选择正面、背面或侧面辅助素材',
    roles: ['product_front', 'product_back', 'product_side'],
  },
  { name: '细节素材集合', placeholder: '选择拍细节的照片', roles: ['product_detail'] },
];

/** The same, for several photos at once. */
function PhotosByUse({
  product,
  photos,
  editable,
}: Pick<SuiteProps, 'product' | 'editable'> & { photos: PlanMaterial[] }) {
  return (
    <div className="suite-uses">
      {USES.map(({ name, placeholder, roles }) => {
        // The members are derived from the roles at each render, so a list changes only once the
        // photos come back with other roles.
        const own = photos
          .filter(({ role }) => roles.includes(role as PhotoRole))
          .map(({ asset_id }) => asset_id);
        const [usual] = roles;
        return (
          <div key={name}>
            <span>{name}</span>
            <Select
              mode="multiple"
              aria-label={name}
              placeholder={placeholder}
              disabled={!editable}
              value={own}
              options={photos.filter(({ role }) => role !== 'product_primary').map(photoOption)}
              onChange={chosen => {
                // Only the differences are sent. If a has the role product_back and b
                // product_front, choosing a and c gives c the role product_front and makes b
                // 'unused', while a isn't mentioned and keeps product_back.
                const added = chosen.filter(id => !own.includes(id)).map(id => [id, usual] as const);
                const left = own.filter(id => !chosen.includes(id)).map(id => [id, 'unused'] as const);
                // Additions and removals go out as one change. No id can be in both, as one list
                // lies outside the earlier members and the other inside.
                void setRoles(product, new Map([...added, ...left]));
              }}
            />
            <RunButton
              size="small"
              icon={<UploadOutlined />}
              disabled={!editable}
              aria-label={`上传照片到${name}`}
              run={() => addPhotoWithRole(product, usual)}
            >
              上传照片
            </RunButton>
          </div>
        );
      })}
    </div>
  );
}

/**
 * Pairs the id of a photo with its name and use, in the form that the options of a Select take.
 */
export function photoOption({ asset_id, name, role }: PlanMaterial): { value: string; label: string } {
  // A role that has no entry in ROLES gives undefined here, and the label then consists of the
  // name alone, without the dot between.
  const use = ROLES[role as PhotoRole]?.short;
  // Cuts off just the last ending, so front.v2.jpg becomes front.v2. A part that is empty is left
  // out of the label.
  return { value: asset_id, label: [name.replace(/\.\w+$/, ''), use].filter(Boolean).join(' · ') };
}

/** A photo that was only just added isn't read yet. In place of its name, the field would show its id. */
export function photoLabel({ label }: { label: ReactNode }): ReactNode {
  return label ?? '正在读取照片…';
}
