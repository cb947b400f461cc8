/*
 * Draws one link of a snapshot as a read-only card with its images, attributes and first SKUs, and
 * the full publishing data folded in below. Whether that data is unfolded is state of the card,
 * because two things change it: the fold itself and the button that leads to all SKUs. The button
 * has to unfold first and scroll second, since the table it leads to is only rendered while the
 * fold is open.
 */
import { memo, useState } from 'react';
import { flushSync } from 'react-dom';
import { rangeText } from '../../../contract/money.ts';
import type { SnapshotLink } from '../../../contract/rounds/published-round.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { ChangedText } from '../changed-text.tsx';
import { LinkThumbnail } from '../link-thumbnail.tsx';
import { goTo, linkPlace } from '../places.ts';
import { offerTexts } from './offer-texts.ts';
import { PublishProductView } from './publish-product.tsx';

/** Of more SKUs, the others stand below “完整发布资料”. */
const SHOWN_SKUS = 10;

/** A link in the shape in which the seller has reviewed it. */
export const SnapshotLinkCard = memo(({ link }: { link: SnapshotLink }) => {
  const { link_id, display_index, title, images, attributes, sku_rows } = link;
  const [isOpen, setOpen] = useState(false);
  // The link id keeps this id unique among the cards of a round. PublishProductView puts it on the
  // element that holds all SKUs.
  const skusPlace = `skus-${link_id}`;
  const showAllSkus = () => {
    // flushSync makes React commit the unfolded data before the next line runs. With a plain
    // setOpen the element wouldn't be in the document yet, and goTo would find nothing to scroll
    // to.
    flushSync(() => setOpen(true));
    goTo(skusPlace, 'start');
  };
  return (
    <section
      className="reviewed-link published-link"
      id={linkPlace(link_id)}
      aria-label={`链接 ${display_index}`}
    >
      <header>
        <h3>{`链接 ${display_index}`}</h3>
        <strong>{title}</strong>
      </header>
      <ol className="round-images">
        {images.map((image, index) => (
          <li key={image.slot_id}>
            <LinkThumbnail linkId={link_id} image={image} name={`主图${index + 1}`} beside={() => images} />
          </li>
        ))}
      </ol>
      <dl className="published-facts">
        <dt>{`属性（${attributes.length}）`}</dt>
        <dd>{attributes.map(({ name, value }) => `${name}=${value || '无'}`).join('；') || '无'}</dd>
        <dt>{`SKU（${sku_rows.length}）`}</dt>
        <dd>
          {sku_rows.slice(0, SHOWN_SKUS).map(row => (
            <p key={row.id}>
              <ChangedText
                before={[row.original_value1, row.original_value2]}
                now={[row.value1, row.value2]}
              />
              <span className="hint">
                {[row.code && `编码 ${row.code}`, offerTexts(row.offers).join('；')]
                  .filter(Boolean)
                  .join(' · ')}
              </span>
            </p>
          ))}
          {sku_rows.length > SHOWN_SKUS && (
            <p>
              <ActionButton type="link" size="small" icon={null} onClick={showAllSkus}>
                {`查看全部 ${sku_rows.length} 个SKU`}
              </ActionButton>
              <span className="hint">
                {rangeText(sku_rows.flatMap(({ offers }) => offers.flatMap(({ price }) => price ?? [])))}
              </span>
            </p>
          )}
        </dd>
      </dl>
      <PublishProductView link={link} skusPlace={skusPlace} isOpen={isOpen} setOpen={setOpen} />
    </section>
  );
});
