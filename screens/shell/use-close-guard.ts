import { useEffect, useState } from 'react';
import { SIDECAR_OVER } from '../../contract/events.ts';

const QUESTION = {
  title: '商品正在上架，仍然关闭程序？',
  content: '正在进行的任务会中断。已提交给店铺的商品可能已经发布，需要到店铺后台核对。',
  okText: '仍然关闭',
  cancelText: '返回',
  danger: true,
};

/** Holds the window back while products are being published, until the user has been asked. */
export function useCloseGuard(): void {
  const publishing = usePublishing();
  useEffect(() => {
    if (!publishing) return;
    window.addEventListener('beforeunload', holdBack);
    return () => window.removeEventListener('beforeunload', holdBack);
  }, [publishing]);
}

/** The status on screen is that of whatever spoke last, and no measure for this. */
function usePublishing(): boolean {
  const [publishing, setPublishing] = useState(false);
  useEffect(
    () =>
      window.listingApp.onEvent(({ type, execution_live }) => {
        if (type === 'task.progress') setPublishing(execution_live === true);
        if (type === SIDECAR_OVER) setPublishing(false);
      }),
    [],
  );
  return publishing;
}

let asking = false;

async function holdBack(event: Event): Promise<void> {
  event.preventDefault();
  if (asking) return;
  asking = true;
  try {
    const load = () => import('../kit/actions/ask.tsx');
    const { ask } = await load().catch(load);
    if (!(await ask(QUESTION))) return;
    window.removeEventListener('beforeunload', holdBack);
    window.close();
  } finally {
    asking = false;
  }
}
