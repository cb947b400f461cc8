import { OPEN_PHASES, type OpenDay, TASK_PHASE_LABELS } from '../../contract/task-phases.ts';
import { ActionButton, type ActionButtonProps, changeAround } from '../kit/actions/index.ts';
import { shortDay } from '../kit/short-time.ts';
import { StatusTag } from '../kit/state-colors.tsx';
import { useBoard, useTaskBoard } from './use-board.ts';

/** How many days the page names. One before them can be opened, too. */
const NAMED_DAYS = 2;

/**
 * Links to the earlier days on which products are open, and back to today. `listNamesThem`: on a day on which nothing is left to
 * do, the list itself has them.
 */
export function EarlierDays({ listNamesThem }: { listNamesThem: boolean }) {
  const { named, before, isToday } = useEarlierDays();
  const isNamed = useBoard(state => listNamesThem && state.dayDone);
  if (isNamed || (isToday && named.length === 0)) return null;
  return (
    <span className="task-days">
      {named.length > 0 && <StatusTag kind="warning" status="前几天还有" />}
      {named.map(day => {
        const mixed = productCounts(day).length > 1;
        return (
          <DayLink
            key={day.publish_date}
            day={day.publish_date}
            title={mixed ? openProducts(day) : undefined}
          >
            {shortDay(day.publish_date)} {mixed ? `${numberOfProducts(day)} 个待处理` : openProducts(day)}
          </DayLink>
        );
      })}
      {before && (
        <DayLink day={before.publish_date} title={`${shortDay(before.publish_date)} ${openProducts(before)}`}>
          更早
        </DayLink>
      )}
      {!isToday && <TodayLink />}
    </span>
  );
}

function TodayLink() {
  const today = useBoard(state => state.today);
  return <DayLink day={today}>今天</DayLink>;
}

/** Where there is no room for more: back to today, or from today to the latest of the earlier days. */
export function OneDayLink() {
  const openDays = useBoard(state => state.openDays);
  const dayDone = useBoard(state => state.dayDone);
  const { named, isToday } = useEarlierDays();
  const [latest] = named;
  if (!isToday) return <TodayLink />;
  if (!latest || dayDone) return null;
  const products = openDays.reduce((sum, day) => sum + numberOfProducts(day), 0);
  return <DayLink day={latest.publish_date}>前几天还有 {products} 个商品</DayLink>;
}

/** The same days as buttons, for a day on which nothing is left to do. */
export function EarlierDayButtons() {
  const today = useBoard(state => state.today);
  const { named, before, isToday } = useEarlierDays();
  return (
    <>
      {named.map((day, index) => (
        <DayButton
          key={day.publish_date}
          day={day.publish_date}
          uiRole={index === 0 ? 'functional' : 'normal'}
          icon={null}
        >
          看{shortDay(day.publish_date)}
        </DayButton>
      ))}
      {before && <DayButton day={before.publish_date}>看更早的</DayButton>}
      {!isToday && <DayButton day={today}>看今天的任务</DayButton>}
    </>
  );
}

/** What the seller reads above these buttons. Empty when no earlier day is open. */
export function useEarlierDaysText(): string {
  const [latest, ...others] = useEarlierDays().named;
  if (!latest) return '';
  const days = [`${shortDay(latest.publish_date)}还有 ${openProducts(latest, '商品')}`];
  for (const day of others) days.push(`${shortDay(day.publish_date)}有 ${openProducts(day)}`);
  return `${days.join('，')}。`;
}

function useEarlierDays() {
  const openDays = useBoard(state => state.openDays);
  const taskDate = useBoard(state => state.taskDate);
  const isToday = useBoard(state => state.taskDate === state.today);
  const named = openDays.filter(day => day.publish_date !== taskDate).slice(0, NAMED_DAYS);
  // From each day on, the seller can go further back.
  const before = openDays.find(
    ({ publish_date }) => publish_date < taskDate && named.every(day => publish_date < day.publish_date),
  );
  return { named, before, isToday };
}

function DayLink(props: Omit<DayButtonProps, 'type'>) {
  return <DayButton {...props} className="task-link" type="link" size="small" />;
}

interface DayButtonProps extends ActionButtonProps {
  day: string;
}

function DayButton({ day, ...button }: DayButtonProps) {
  const board = useTaskBoard();
  const busy = useBoard(state => state.taskListBusy);
  return (
    <ActionButton
      {...button}
      disabled={busy}
      disabledReason="有任务正在处理，请稍候"
      // The day that is shown has no button.
      onClick={({ currentTarget }) => changeAround(currentTarget, () => board.changeTaskDate(day))}
    />
  );
}

type Count = readonly [products: number, state: string];

/** How many products of a day are in which state, without the states that none is in. */
function productCounts(day: OpenDay): Count[] {
  return OPEN_PHASES.map((phase): Count => [day[phase] ?? 0, TASK_PHASE_LABELS[phase]]).filter(
    ([products]) => products > 0,
  );
}

function numberOfProducts(day: OpenDay): number {
  return productCounts(day).reduce((sum, [products]) => sum + products, 0);
}

/** Such as "2 个待上架、1 个待确认". Only the first number has a noun. */
function openProducts(day: OpenDay, noun = ''): string {
  return productCounts(day)
    .map(([products, state], index) => `${products} 个${index === 0 ? noun : ''}${state}`)
    .join('、');
}
