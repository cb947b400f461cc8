import { Image } from 'antd';
import type { ConnectorPlanView } from '../../../contract/images/making.ts';
import { localImageUrl } from '../../kit/local-image.ts';
import { Card } from '../../kit/page/index.ts';
import '../photos/photos.css';

const SIZE = 90;

/** What was paid for stays in sight, also after the product was changed and before its images are made anew. */
export function EarlierImages({ plans = [] }: { plans?: ConnectorPlanView[] }) {
  const slots = plans.flatMap(({ slots }) => slots);
  // A later order has its own copies of those that it takes over.
  const images = new Map(
    slots.flatMap(({ asset, src, role_label }) =>
      asset && src ? [[asset.sha256, { src, name: role_label ?? '图片' }] as const] : [],
    ),
  );
  const made = [...images.values()];
  if (made.length === 0) return null;
  return (
    <Card title="以前做好的图片" note={`${made.length} 张，都保留着`}>
      <Image.PreviewGroup>
        <div className="finished-images">
          {made.map(({ src, name }) => (
            <span key={src} className="product-photo" style={{ width: SIZE, height: SIZE }}>
              <Image src={localImageUrl(src)} alt={name} loading="lazy" />
            </span>
          ))}
        </div>
      </Image.PreviewGroup>
    </Card>
  );
}
