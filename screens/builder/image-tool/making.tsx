import { LoadingOutlined } from '@ant-design/icons';
import { Duration } from '../../kit/duration.tsx';

interface Props {
  since: number;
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
        <strong>
          <span role="status">正在生成</span> · 已用 <Duration since={since} />
        </strong>
        <p className="hint">可以接着填写，也可以去其他页面。{isImage && '做好后再上架。'}</p>
      </div>
    </div>
  );
}
