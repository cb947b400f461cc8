import { useBoard } from './use-board.ts';

/** Whoever starts a product whose links have failed would expect these. Nothing when none of the tasks has links. */
export function NotItsLinks({ taskKeys }: { taskKeys: readonly string[] }) {
  const hasLinks = useBoard(({ taskRows }) =>
    Boolean(taskRows?.some(({ task_key, multi_link }) => multi_link && taskKeys.includes(task_key))),
  );
  return hasLinks && <p>上架的是商品本身，不是它的链接。链接请到“多链接任务”里启动或重试。</p>;
}
