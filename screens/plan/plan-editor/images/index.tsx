import type { ProductPlan } from '../../../../contract/products/plan.ts';
import { Card } from '../../../kit/page/index.ts';
import type { Editor } from '../editor.ts';
import { AdoptedDetails, DetailImages } from './detail-card.tsx';
import { ImageList } from './image-list.tsx';
import { AdoptedMarketing, MarketingImage } from './marketing-card.tsx';
import { PlanAnew } from './plan-anew.tsx';
import './images.css';

/** The images that are planned, and those among them that are drawn from templates. */
export function ImagesPart({ editor, plan }: { editor: Editor; plan: ProductPlan }) {
  const { isAdopted, record } = editor.facts;
  // Otherwise the images are changed in their own workbench.
  const hasTemplates = !record.image_draft?.image_plan_id;
  const canChoose = hasTemplates && plan.image_content_version !== 2;
  return (
    <>
      {hasTemplates && (isAdopted || !canChoose) && <PlanAnew editor={editor} />}
      <ImageList editor={editor} images={plan.images ?? []} canChoose={canChoose} />
      {hasTemplates && isAdopted && (
        <>
          <AdoptedDetails plan={plan} />
          <AdoptedMarketing plan={plan} />
        </>
      )}
      {canChoose && !isAdopted && (
        <>
          <DetailImages editor={editor} plan={plan} />
          <MarketingImage editor={editor} plan={plan} />
        </>
      )}
      <PhotoReadings editor={editor} />
    </>
  );
}

/** What a model has seen in the product's photos. It is no fact as long as the seller hasn't confirmed it. */
function PhotoReadings({ editor: { job, facts } }: { editor: Editor }) {
  const { image_analysis: analysis } = facts.record;
  if (!analysis) return null;
  const photoName = (id: string) => job.preparation.attachments?.find(photo => photo.id === id)?.name ?? id;
  return (
    <Card title="商品照片" note={`图片阅读覆盖：${analysis.read_source_count}/${analysis.total} 张`}>
      <p className="hint">{analysis.summary}。看到的内容只供参考，不会当作商品事实。</p>
      <ul className="plan-editor-lines">
        {analysis.images.map(({ id, reading, claims }) => (
          <li key={id}>
            {photoName(id)}：{[reading, ...claims].join('；')}
          </li>
        ))}
      </ul>
    </Card>
  );
}
