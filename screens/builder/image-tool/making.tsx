import { LoadingOutlined } from '@ant-design/icons';
import { Duration } from '../../kit/duration.tsx';

interface Props {
  /** Undefined when the image is ready, and the page doesn't show it yet. */
  since: number | undefined;
  /** It is an image, and not a text. */
  isImage: boolean;
}

/** Since when an image is being made, in the place where it will appear. */
export function Making({ since, isImage }: Props) {
  return (
    <div className="image-tool-news">
      <span className="asset-thumb">
        <LoadingOutlined aria-hidden />
      </span>
      <div>
        {since === undefined ? (
          <strong role="status">图片做好了，正在显示</strong>
        ) : (
          <strong>
            <span role="status">正在生成</span> · 已用 <Duration since={since} />
          </strong>
        )}
        <p className="hint">可以接着填写，也可以去其他页面。{isImage && '做好后再上架。'}</p>
      </div>
    </div>
  );
}
