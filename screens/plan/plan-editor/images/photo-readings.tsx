import { Card } from '../../../kit/page/index.ts';
import type { Editor } from '../editor.ts';

/** What a model has seen in the product's photos. It is no fact as long as the seller hasn't confirmed it. */
export function PhotoReadings({ editor: { job, facts } }: { editor: Editor }) {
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
