import type { Host, Workbench } from './collaborators.ts';

/** The parts of the program that are open so far. */
type Open = Partial<Workbench & Pick<Host, 'productReader' | 'sourcing'> & { roundImages: LastingWork }>;

/** Work that an update waits for. What is paid also outlives the window: it is brought to its end. */
export interface LastingWork {
  /** The number of its pieces under way. An update waits until there are none. */
  underWay(): number;
  /** Begins nothing more until `resume`. Missing where each piece is a single call. */
  pauseAll?(): { resume(): void };
  /** When the program ends: begins nothing more, and settles when nothing is under way, in a few minutes at most. */
  close(): Promise<void>;
}

export interface LastingKind {
  /** Undefined as long as its part of the program isn't open. */
  work(open: Open): LastingWork | undefined;
  /** For the seller, after “还有”. */
  activity: string;
}

const KINDS: readonly LastingKind[] = [
  { work: ({ images }) => images?.single, activity: '图片正在制作' },
  { work: ({ suites }) => suites, activity: '商品图片正在制作' },
  { work: ({ oneclick }) => oneclick, activity: '一键主图正在制作' },
  { work: ({ roundImages }) => roundImages, activity: '多链接主图正在制作' },
  { work: ({ sourcing }) => sourcing, activity: '1688货源正在采集或生成方案' },
  // Nobody pays for it, so it ends at once.
  { work: ({ productReader }) => productReader, activity: '商品页面正在读取' },
];

/** All work of these kinds together. */
export interface AllLastingWork extends Required<Omit<LastingWork, 'underWay'>> {
  /** What is under way, for the seller, after “还有”. Empty when nothing is. */
  activities(): string[];
  /** For a seller who has closed the window and wants to open it again. Undefined when nothing is under way. */
  notice(): string | undefined;
}

export function allLastingWork(open: () => Open, kinds = KINDS): AllLastingWork {
  const isUnderWay = (kind: LastingKind) => (kind.work(open())?.underWay() ?? 0) > 0;
  const activities = () => kinds.filter(isUnderWay).map(({ activity }) => activity);
  return {
    activities,
    pauseAll() {
      const paused = kinds.map(kind => kind.work(open())?.pauseAll?.());
      return { resume: () => paused.forEach(work => void work?.resume()) };
    },
    async close() {
      await Promise.allSettled(kinds.map(kind => kind.work(open())?.close()));
    },
    notice() {
      const left = activities();
      if (left.length === 0) return undefined;
      const them = left.length > 1 ? '它们' : '它';
      return `关闭软件时还有${left.join('、')}。软件在后台等${them}做好，免得重复付费，最多需要几分钟。请稍后再打开，不要在任务管理器中结束它`;
    },
  };
}
