import { Tabs } from 'antd';
import { useState } from 'react';
import { ImageTools } from './image-tools.tsx';
import { LinkSkuCopyPanel } from './sku-texts-panel.tsx';
import { TitleTools } from './title-tools.tsx';
import './link-tools.css';

/** What is needed less often for a link: its title, its images and its SKU texts, each with all that can be done. */
export function LinkTools({ linkId }: { linkId: string }) {
  const [wasOpened, open] = useState(false);
  return (
    <details className="link-tools" onToggle={() => open(true)}>
      <summary>高级</summary>
      {/* Ten links have a hundred images and a thousand SKUs. */}
      {wasOpened && (
        <Tabs
          size="small"
          items={[
            { key: 'title', label: '标题工具', children: <TitleTools linkId={linkId} /> },
            { key: 'images', label: '图片工具', children: <ImageTools linkId={linkId} /> },
            { key: 'sku', label: 'SKU工具', children: <LinkSkuCopyPanel linkId={linkId} /> },
          ]}
        />
      )}
    </details>
  );
}
