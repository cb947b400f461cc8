/*
 * Adds up what the model reported as its costs, leaving out answers that were free. `costsOf`
 * gives each report the same shape, with null for what is missing, and `billingOf` relies on that
 * null.
 */
import { asList, isRecord } from '../../../contract/payload.ts';
import type {
  IntakeBilling,
  ModelCosts,
  ReportedCosts,
} from '../../../contract/products/photo-recognition.ts';
import type { Answered, SeenPhoto } from './choose-main-photo.ts';

/** What the recognition has cost, as far as the model has told it. */
export function billingOf(photos: SeenPhoto[], answers: Answered[], aboutSkus: Answered): IntakeBilling {
  const counted = answers.filter(({ outcome }) => outcome !== 'free').map(({ answer }) => costsOf(answer));
  // Null becomes 0 and adds nothing. A known cost of 0.5 with a null cost adds 0.5 and still marks
  // the total as partly unknown.
  const known = counted.map(({ known_cost, cost }) => Number(known_cost ?? cost)).filter(Number.isFinite);
  // `aboutSkus` is only listed here; the totals include it only if it is among `answers`.
  return {
    images: photos.flatMap(({ image }) =>
      image.usage_counted ? { ref_key: image.ref_key, ...costsOf(image) } : [],
    ),
    text: { ...costsOf(aboutSkus.answer), counted: aboutSkus.outcome !== 'free' },
    request_records: counted.flatMap(({ request_records }) => request_records),
    cost_cny_known: known.reduce((sum, cost) => sum + cost, 0),
    cost_cny_unknown: counted.some(({ cost }) => cost === null),
  };
}

export function costsOf(costs: ModelCosts): ReportedCosts {
  const { usage = null, cost = null, known_cost = null, usage_complete = null, request_records } = costs;
  const records = asList(request_records).filter(isRecord) as ReportedCosts['request_records'];
  return { usage, cost, known_cost, usage_complete, request_records: records };
}
