import { useEffect, useState } from 'react';
import { SIDECAR_OVER } from '../../contract/events.ts';

const QUESTION = {
  title: '商品正在上架，仍然关闭软件？',
  content: '正在进行的任务会中断。已提交给店铺的商品可能已经发布，需要到店铺后台核对。',
  okText: '仍然关闭',
  cancelText: '返回',
  danger: true,
};

/** Asks the seller before the window closes while products are being published. */
export function useCloseGuard(): void {
  const publishing = usePublishing();
  useEffect(() => {
    if (!publishing) return;
    window.addEventListener('beforeunload', askBeforeClosing);
    return () => window.removeEventListener('beforeunload', askBeforeClosing);
  }, [publishing]);
}

/** The status in the top bar can't answer this, because it shows the last message of any kind. */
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

async function askBeforeClosing(event: Event): Promise<void> {
  event.preventDefault();
  if (asking) return;
  asking = true;
  try {
    const load = () => import('../kit/actions/ask.tsx');
    const { ask } = await load().catch(load);
    if (!(await ask(QUESTION))) return;
    window.removeEventListener('beforeunload', askBeforeClosing);
    window.close();
  } finally {
    asking = false;
  }
}
