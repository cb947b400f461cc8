/*
 * Shows a new product's photos and gathers more of them. It follows the `intake` store through
 * `useSyncExternalStore`, and files from the hidden picker or from a drop both end in
 * `intake.add`. Each render then works out from the photos and the SKUs which open points to list
 * below the grid. The tiles, the recognition line and the look fields get the same `intake` and
 * write to it themselves, so the one state kept here is the key of the enlarged photo.
 */
import { PlusOutlined } from '@ant-design/icons';
import { Alert } from 'antd';
import { useRef, useState, useSyncExternalStore } from 'react';
import { MOST_PHOTOS } from '../../../../contract/image-limits.ts';
import { ActionButton } from '../../../kit/actions/index.ts';
import { LargePhotos } from '../../../kit/large-photos.tsx';
import type { IntakeSkuRow } from '../sku-rows.ts';
import { ACCEPTED } from './hand-over.ts';
import type { IntakePhotos } from './index.ts';
import { LookFields } from './look-fields.tsx';
import { skusOf } from './photo-role-and-skus.ts';
import { IntakePhotoTile } from './photo-tile.tsx';
import { AgainButton, isUnderWay, RecognitionLine } from './recognition-line.tsx';
import { type TemplatePhoto, unclearNames } from './template-photos.ts';
import { useDrop } from './use-drop.ts';
import './photos.css';

interface PhotoSectionProps {
  /**
   * Its `subscribe` and `state` go straight to `useSyncExternalStore`. React subscribes anew when
   * `subscribe` is another function, and renders again when `state` returns another object, so an
   * unchanged state must come back as the same object.
   */
  photos: IntakePhotos;
  skus: readonly IntakeSkuRow[];
  templatePhotos: readonly TemplatePhoto[];
  /** The product is being created, or it exists already. */
  disabled: boolean;
}

/** The photos of a new product, with what each is used for. */
export function PhotoSection({ photos: intake, skus, templatePhotos, disabled }: PhotoSectionProps) {
  const state = useSyncExternalStore(intake.subscribe, intake.state);
  const { photos, refusals, receipt } = state;
  const isWaiting = isUnderWay(state);
  const picker = useRef<HTMLInputElement>(null);
  // The `ref_key` of the photo shown large, or null. A tile sets it, and `LargePhotos` changes or
  // clears it.
  const [enlarged, setEnlarged] = useState<string | null>(null);
  // The handlers sit on the outermost element, so a drop anywhere in the section counts, also on
  // the grid. While `disabled` is true, a drag isn't accepted.
  const dropped = useDrop(files => void intake.add(files), disabled);
  // One element for two places: in the middle of the empty area, or small in the header once there
  // are photos. The conditions exclude each other, so it is rendered once. A reason is given for
  // the full count but not for `disabled`.
  const pick = (
    <ActionButton
      icon={<PlusOutlined />}
      size={photos.length > 0 ? 'small' : undefined}
      disabled={disabled || photos.length >= MOST_PHOTOS}
      disabledReason={disabled ? undefined : `最多 ${MOST_PHOTOS} 张`}
      onClick={() => picker.current?.click()}
    >
      添加照片
    </ActionButton>
  );
  // The ids that `skusOf` yields for the photos, compared below with the `value` of the SKU rows.
  // Without rows nothing is uncovered, and the message is left out.
  const covered = new Set(photos.flatMap(skusOf));
  const uncovered = skus.filter(({ value }) => !covered.has(value));
  // Unclear names come first, then the SKUs without a photo. With neither, the join gives an empty
  // string. The text is held back while `isWaiting` is true, though the paragraph itself stays in
  // place.
  const open = [
    ...unclearNames(photos, templatePhotos),
    ...(uncovered.length > 0 ? [withoutPhoto(uncovered)] : []),
  ].join('；');
  return (
    <div className="photos" {...dropped}>
      <header className="intake-head">
        <h3>商品照片{photos.length > 0 && <small> {`${photos.length}/${MOST_PHOTOS}`}</small>}</h3>
        {photos.length > 0 && (
          <div className="controls">
            <AgainButton intake={intake} state={state} disabled={disabled} />
            {pick}
          </div>
        )}
      </header>
      <input
        ref={picker}
        type="file"
        multiple
        accept={ACCEPTED}
        hidden
        aria-label="商品照片"
        onChange={({ target }) => {
          // The files are copied into an array first, because clearing the value below also
          // empties the input's own list.
          void intake.add([...(target.files ?? [])]);
          // The same files can be chosen again.
          target.value = '';
        }}
      />
      {photos.length === 0 ? (
        <div className="intake-empty">
          <p>把商品照片拖到这里，会自动认出主照片、细节和资质。</p>
          {pick}
          <p className="hint">
            可以一次选择多张图片；识别失败会保留原图，也可以点图片下方的用途修改。
            <br />
            识别按模型用量计费，改了商品资料会重新识别。
          </p>
        </div>
      ) : (
        <>
          <RecognitionLine intake={intake} state={state} disabled={disabled} />
          <ul className="photo-grid">
            {photos.map((photo, index) => (
              <IntakePhotoTile
                key={photo.ref_key}
                photo={photo}
                position={index + 1}
                receipt={receipt}
                isWaiting={isWaiting}
                skus={skus}
                disabled={disabled}
                intake={intake}
                enlarge={setEnlarged}
              />
            ))}
          </ul>
          <p className="photos-line intake-open">{!isWaiting && <span title={open}>{open}</span>}</p>
          <LookFields intake={intake} state={state} disabled={disabled} />
        </>
      )}
      {/* Below the fields, so that they stay where they are. */}
      {refusals.length > 0 && (
        <Alert
          className="photos-refused"
          type="warning"
          showIcon
          title={
            <div className="photos-refusals">
              {refusals.map(refusal => (
                <div key={refusal}>{refusal}</div>
              ))}
            </div>
          }
          closable={{ onClose: intake.forgetRefusals }}
        />
      )}
      <LargePhotos
        photos={photos.flatMap(({ ref_key: key, handed }) => (handed ? { key, path: handed.path } : []))}
        shown={enlarged}
        show={setEnlarged}
      />
    </div>
  );
}

const MOST_NAMED = 3;

/**
 * Counts all the SKUs but names the first three. For five SKUs labelled A to E it gives “5
 * 个SKU没有对应的照片：A、B、C 等”; for exactly three, the closing “等” is left out. The caller makes sure that
 * the list isn't empty.
 */
function withoutPhoto(skus: IntakeSkuRow[]): string {
  const names = skus.slice(0, MOST_NAMED).map(({ label }) => label);
  const more = skus.length > MOST_NAMED ? ' 等' : '';
  return `${skus.length} 个SKU没有对应的照片：${names.join('、')}${more}`;
}
