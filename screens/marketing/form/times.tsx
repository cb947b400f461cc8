/*
 * Lets the seller set when the activity runs, with a date field for each of its times and two text
 * fields for daily hours. The plan writes a time as `2027-02-01 08:00`, while the date field has a
 * `T` for the space, so `Times` converts both ways. Typed hours are brought to the form `08:30`
 * before they are patched in.
 */
import { localDay } from '../../../contract/days.ts';
import { endsWithTime, isCoupon, type MarketingPlanForm, timeCount } from '../../../contract/marketing.ts';
import { DateField } from '../../kit/date-field.tsx';
import { TypedInput } from '../../kit/typed-input.tsx';
import { useOpenPlan } from '../open-plan-context.ts';
import { Field } from './field.tsx';

/** When the activity begins, and when it or each of its tiers ends. */
export function Times({ form }: { form: MarketingPlanForm }) {
  const plan = useOpenPlan();
  const withTime = form.kind !== 'repurchase';
  // Brought to the length the form needs, so that `with` below finds a place for each index. A
  // change writes this whole list back.
  const times = Array.from({ length: timeCount(form) }, (_, index) => form.times[index] ?? '');
  return times.map((time, index) => {
    // The nearest earlier time that is filled in sets the earliest day, across empty ones between.
    // Without one it is today.
    const earlier = times.slice(0, index).findLast(Boolean) ?? localDay(new Date());
    const label = `时间${index + 1}`;
    return (
      <Field key={label} caption={timeCaption(form, index)} isMissing={!time} className="activity-time">
        <DateField
          label={label}
          withTime={withTime}
          isEnd={index > 0}
          value={time.replace(' ', 'T')}
          change={chosen => plan.patch({ times: times.with(index, chosen.replace('T', ' ')) })}
          earliest={earlier.slice(0, 10)}
        />
      </Field>
    );
  });
}

function timeCaption(form: MarketingPlanForm, index: number): string {
  const { tiers } = form;
  if (index === 0) return isCoupon(form) ? '领取开始' : '开始时间';
  // With three tiers, index 1 gives 梯度1结束 and index 3 gives 梯度3结束（活动结束）.
  if (endsWithTime(form) && tiers > 1) return `梯度${index}结束${index === tiers ? '（活动结束）' : ''}`;
  return isCoupon(form) ? '领取结束' : '结束时间';
}

const DAILY_HOURS = [
  { field: 'daily_start', caption: '每天开始', example: '08:00' },
  { field: 'daily_end', caption: '每天结束', example: '23:59' },
] as const;

/** The same hours every day. */
export function DailyHours({ form }: { form: MarketingPlanForm }) {
  const plan = useOpenPlan();
  return DAILY_HOURS.map(({ field, caption, example }) => (
    <Field key={field} caption={caption} isMissing={!form[field]}>
      <TypedInput
        aria-label={`${caption}时间`}
        placeholder={example}
        value={form[field]}
        send={text => plan.patch({ [field]: typedHour(text) })}
      />
    </Field>
  ));
}

/**
 * Accepts “8”, “8点”, “8:30” and “8点30分”. Minutes need two digits and a separator, so “830” is
 * refused, as is “24:00”.
 */
const HOUR = /^([01]?\d|2[0-3])(?:[:点时]([0-5]\d)?分?)?$/;

/** A time of day as the seller types it: “8点”, “８：３０”. */
function typedHour(text: string): string {
  // NFKC turns full-width digits and colons into plain ones, so the pattern needs only the plain
  // forms.
  const typed = text.normalize('NFKC').trim();
  if (typed === '') return '';
  // Without a match `hour` is undefined. An hour alone gets the minutes 00.
  const [, hour, minute = '00'] = HOUR.exec(typed) ?? [];
  if (hour === undefined) throw new Error(`时间“${text.trim()}”有误，请写成 08:30 这样`);
  return `${hour.padStart(2, '0')}:${minute}`;
}
