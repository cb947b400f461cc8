/*
 * Renders the foldable part of a snapshot card: the product fields, certificates, detail images
 * and a table with each SKU. The parent owns the open state, and the data below is mounted only
 * while it is true, so folded cards cost little. Certificates, detail images and SKU images are
 * all picked from the one media list of the link, by what each medium is used for. They share the
 * same thumbnail, which also gets its neighbours.
 */
import type { ReactNode } from 'react';
import type { SnapshotLink, SnapshotMedia } from '../../../contract/rounds/published-round.ts';
import { ChangedText } from '../changed-text.tsx';
import { LinkThumbnail } from '../link-thumbnail.tsx';
import { offerTexts } from './offer-texts.ts';

interface Props {
  link: SnapshotLink;
  /** The id of the element with all SKUs. */
  skusPlace: string;
  isOpen: boolean;
  /**
   * Gets the state that the details element has after a toggle, not a request to flip it.
   */
  setOpen(isOpen: boolean): void;
}

/** All else that the listing has. */
export function PublishProductView({ link, skusPlace, isOpen, setOpen }: Props) {
  // The browser folds the element by itself on a click, so onToggle carries the new state back to
  // the parent. When the parent opens it, the event reports the value that is already set, and
  // nothing changes.
  return (
    <details open={isOpen} onToggle={({ currentTarget }) => setOpen(currentTarget.open)}>
      <summary>完整发布资料</summary>
      {/* Ten links have a thousand SKUs. */}
      {isOpen && <Data link={link} skusPlace={skusPlace} />}
    </details>
  );
}

function Data({ link, skusPlace }: Pick<Props, 'link' | 'skusPlace'>) {
  const { publish_product, media, sku_rows } = link;
  // This choice and the next are independent: a detail image that also has certificates stands in
  // both lists and counts in both.
  const details = media.filter(({ kind }) => kind === 'detail');
  const certificates = media.filter(({ certificates }) => certificates.length > 0);
  return (
    <dl className="published-facts">
      {Object.entries(publish_product).map(([name, text]) => (
        <Fact key={name} name={name}>
          {text || '无'}
        </Fact>
      ))}
      <Fact name={`资质（${certificates.length}）`}>
        <Images
          linkId={link.link_id}
          images={certificates}
          nameOf={({ certificates }) => certificates.join('、')}
        />
      </Fact>
      <Fact name={`详情图（${details.length}）`}>
        <Images linkId={link.link_id} images={details} nameOf={({ order }) => `详情图${order}`} />
      </Fact>
      <dt>{`SKU（${sku_rows.length}）`}</dt>
      <dd id={skusPlace}>
        <Skus link={link} />
      </dd>
    </dl>
  );
}

/**
 * The fragment keeps dt and dd direct children of the surrounding dl, with no element between
 * them.
 */
function Fact({ name, children }: { name: string; children: ReactNode }) {
  return (
    <>
      <dt>{name}</dt>
      <dd>{children}</dd>
    </>
  );
}

interface ImagesProps {
  linkId: string;
  images: readonly SnapshotMedia[];
  /**
   * Serves both as the name of the thumbnail and as the visible text below it.
   */
  nameOf(image: SnapshotMedia): string;
}

/**
 * The images are keyed by source_path, so a path may stand only once in a list.
 */
function Images({ linkId, images, nameOf }: ImagesProps) {
  if (images.length === 0) return '无';
  return (
    <ol className="published-images">
      {images.map(image => (
        <li key={image.source_path}>
          <SnapshotMediaThumb linkId={linkId} image={image} images={images} name={nameOf(image)} />
          <span className="hint">{nameOf(image)}</span>
        </li>
      ))}
    </ol>
  );
}

interface MediaProps extends Pick<ImagesProps, 'linkId' | 'images'> {
  image: SnapshotMedia;
  name: string;
}

/**
 * The snapshot's medium is reduced to its source_path for LinkThumbnail, and the file name and
 * checksum go into the title. The list of neighbours is built only when beside is called.
 */
function SnapshotMediaThumb({ linkId, image, images, name }: MediaProps) {
  const { source_path, name: file, sha256 } = image;
  return (
    <LinkThumbnail
      linkId={linkId}
      name={name}
      image={{ source_path }}
      title={`${file}\nsha256：${sha256}`}
      beside={() => images.map(({ source_path }) => ({ source_path }))}
    />
  );
}

function Skus({ link: { link_id, sku_rows, media } }: { link: SnapshotLink }) {
  const images = media.filter(({ sku_ids }) => sku_ids.length > 0);
  // One medium can serve several SKUs: with sku_ids a and b it gives two entries that lead to the
  // same image. If two media name the same SKU, the later one wins.
  const imageOf = new Map(images.flatMap(image => image.sku_ids.map(id => [id, image])));
  return (
    <table className="plain-table published-skus">
      <thead>
        <tr>
          <th>图片</th>
          <th>SKU</th>
          <th>编码</th>
          <th>来源编码</th>
          <th>价格和库存</th>
        </tr>
      </thead>
      <tbody>
        {sku_rows.map(({ id, code, source_sku_code, offers, ...texts }) => {
          // Undefined for a SKU that no medium names; its cell then says so in words.
          const image = imageOf.get(id);
          return (
            <tr key={id}>
              <td>
                {image ? (
                  <SnapshotMediaThumb
                    linkId={link_id}
                    image={image}
                    images={images}
                    name={`SKU图 ${texts.value1}`}
                  />
                ) : (
                  '无'
                )}
              </td>
              <td>
                <ChangedText
                  before={[texts.original_value1, texts.original_value2]}
                  now={[texts.value1, texts.value2]}
                />
              </td>
              <td>{code || '无'}</td>
              <td>{source_sku_code || '无'}</td>
              <td>{offerTexts(offers).join('\n')}</td>
            </tr>
          );
        })}
      </tbody>
    </table>
  );
}
