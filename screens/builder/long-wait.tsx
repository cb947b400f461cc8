import { Alert } from 'antd';
import { useEffect, useState } from 'react';
import type { EditorState } from './draft-editor/index.ts';

/** How long an action runs before the page says more about it, in milliseconds. */
const LONG_WAITS = {
  work: {
    after: 20_000,
    title: '还在处理，请稍候',
    text: '可以先去其他页面；没有做完的步骤，回来后可以继续。',
  },
  /** Only the import of images has neither a time limit nor a message. It may still wait for the seller's choice. */
  images: {
    after: 35_000,
    title: '图片还没有导入',
    text: '选择窗口还开着时，请先在那里选好。已经选好的，可以先去其他页面，回来再看。',
  },
};

export function LongWait({ busy, message }: Pick<EditorState, 'busy' | 'message'>) {
  const { after, title, text } = LONG_WAITS[message?.kind === 'loading' ? 'work' : 'images'];
  const [long, setLong] = useState(false);
  useEffect(() => {
    if (!busy) return;
    const timer = setTimeout(() => setLong(true), after);
    return () => {
      clearTimeout(timer);
      setLong(false);
    };
  }, [busy, after]);
  return long && <Alert className="builder-notice" type="info" showIcon title={title} description={text} />;
}
