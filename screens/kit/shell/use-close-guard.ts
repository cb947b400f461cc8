/*
 * Blocks closing while publishing is under way and closes the window itself once the user agrees.
 */
import { useEffect } from 'react';

const QUESTION = {
  title: '商品正在上架，仍然关闭程序？',
  content: '正在进行的任务会中断。已提交给店铺的商品可能已经发布，需要到店铺后台核对。',
  okText: '仍然关闭',
  cancelText: '返回',
  danger: true,
};

/** Holds the window back while products are being published, until the user has been asked. */
export function useCloseGuard(publishing: boolean): void {
  useEffect(() => {
    if (!publishing) return;
    let asking = false;
    const holdBack = async (event: Event) => {
      // Has to run before the first await; later the browser would no longer heed it.
      event.preventDefault();
      // A repeated attempt is still held back, but opens no second question.
      if (asking) return;
      asking = true;
      const { ask } = await import('../actions/ask.tsx');
      const agreed = await ask(QUESTION);
      asking = false;
      if (!agreed) return;
      // Otherwise the close below would be held back and asked about again.
      window.removeEventListener('beforeunload', holdBack);
      window.close();
    };
    window.addEventListener('beforeunload', holdBack);
    return () => window.removeEventListener('beforeunload', holdBack);
  }, [publishing]);
}
