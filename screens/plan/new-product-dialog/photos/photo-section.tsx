/*
 * Draws the whole photo part of the dialog from one snapshot of the intake's state: the button to
 * add, the tiles, the recognition line, open questions, the look and the refusals. Tiles, line and
 * fold call the intake back, and its next state draws everything anew. Newly chosen files go out
 * through bring instead, as they may not all be photos. Only the enlarged photo is remembered
 * here.
 */
import { PlusOutlined } from '@ant-design/icons';
import { Alert } from 'antd';
import { useState, useSyncExternalStore } from 'react';
import { MOST_PHOTOS } from '../../../../contract/limits.ts';
import { FilesButton } from '../../../kit/actions/index.ts';
import { LargePhotos } from '../../../kit/large-photos.tsx';
import { useModelPrice } from '../../../kit/page/index.ts';
import { Folds } from '../folds.tsx';
import type { IntakeSkuRow } from '../new-product-skus.ts';
import { EXTENSIONS } from '../template-or-photo.ts';
import type { IntakePhotos } from './index.ts';
import { lookFold } from './look-fields.tsx';
import { IntakePhotoTile } from './photo-tile.tsx';
import { isUnderWay, RecognitionLine } from './recognition-line.tsx';
import { openSkus } from './sku-coverage.ts';
import { type TemplatePhoto, unclearNames } from './template-photos.ts';
import './photos.css';

interface PhotoSectionProps {
  /**
   * The intake itself, not a list. It is renamed below, where "photos" stands for the list in its
   * state.
   */
  photos: IntakePhotos;
  /** Takes the files that the seller has chosen. The template may be among them. */
  bring(files: readonly File[], chosenAs: 'photos'): Promise<void>;
  /**
   * For the names on the tiles and the open questions. The intake doesn't get its SKUs from here
   * but asks its own subject for them.
   */
  skus: readonly IntakeSkuRow[];
  templatePhotos: readonly TemplatePhoto[];
  /** The product is being created, or it exists already. */
  disabled: boolean;
}

/**
 * Only the first part of the button's title; the price of a recognition is added where it is
 * shown.
 */
const HOW_TO_ADD = '可以一次选择多张图片；识别失败会保留原图，也可以点图片下方的用途修改。';

/** The photos of a new product, with what each is used for. */
export function PhotoSection({ photos: intake, bring, skus, templatePhotos, disabled }: PhotoSectionProps) {
  // React compares snapshots by identity, so the intake's state must stay the same object until
  // something changes; a new one at each call would render without end.
  const state = useSyncExternalStore(intake.subscribe, intake.state);
  const modelPrice = useModelPrice();
  const { photos, refusals, receipt } = state;
  // While this holds, the tiles show no remarks and the questions about names and SKUs are held
  // back, since the answers may still change.
  const isWaiting = isUnderWay(state);
  // Decides between the large box and the small head with the grid. The refusals stand outside
  // this choice, so a first attempt in which no file was taken is still explained.
  const isEmpty = photos.length === 0;
  // The ref_key of the photo, not its position, so it still means the same photo when others are
  // removed. Photos that are still being handed over have no path yet and are left out of the
  // large view.
  const [enlarged, setEnlarged] = useState<string | null>(null);
  // At the limit, the button is closed and says why. When the whole section is disabled, it gives
  // no reason, even if the limit is reached too.
  return (
    <div className="photos">
      {/* The same button before and after, so that it keeps the focus. */}
      <div className={isEmpty ? 'intake-box' : 'intake-head'}>
        <h3>商品照片{!isEmpty && <small> {`${photos.length}/${MOST_PHOTOS}`}</small>}</h3>
        {isEmpty && <p>会自动安排每张照片的用途，可以再改。</p>}
        <FilesButton
          uiRole={isEmpty ? 'functional' : 'normal'}
          icon={<PlusOutlined />}
          size={isEmpty ? undefined : 'small'}
          title={`${HOW_TO_ADD}识别照片${modelPrice}。`}
          disabled={disabled || photos.length >= MOST_PHOTOS}
          disabledReason={disabled ? undefined : `最多 ${MOST_PHOTOS} 张`}
          extensions={EXTENSIONS}
          choose={files => bring(files, 'photos')}
        >
          添加照片
        </FilesButton>
        {isEmpty && <p className="hint">最多 {MOST_PHOTOS} 张，也可以创建后再添加</p>}
      </div>
      {!isEmpty && (
        <>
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
          <RecognitionLine intake={intake} state={state} skus={skus} disabled={disabled} />
          {!isWaiting &&
            [...unclearNames(photos, templatePhotos), ...openSkus(photos, skus)].map(question => (
              <p key={question} className="intake-open">
                {question}
              </p>
            ))}
          <Folds folds={[lookFold({ intake, state, disabled })]} />
        </>
      )}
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
