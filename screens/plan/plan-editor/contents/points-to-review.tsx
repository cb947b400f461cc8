import { Alert } from 'antd';
import { asList, asText, isRecord } from '../../../../contract/payload.ts';
import type { Editor } from '../editor.ts';

/** What a person has to look at before the plan is adopted, and what the model has said about the reference product. */
export function PointsToReview({ editor }: { editor: Editor }) {
  const { record, plan, isAdopted } = editor.facts;
  if (!plan) return null;
  const issues = [...new Set(record.review_issues)];
  const wordsNotice = record.rule_words
    ? record.rule_words.notice
    : '这个方案没有检查违禁词，采用前请自己核对';
  return (
    <>
      {issues.length > 0 && (
        <Alert type="warning" showIcon title="请人工核对" description={issues.join('；')} />
      )}
      <ReferenceReview review={record.reference_review} />
      {!isAdopted && wordsNotice && <Alert type="info" showIcon title={wordsNotice} />}
    </>
  );
}

function ReferenceReview({ review }: { review: unknown }) {
  if (!isRecord(review)) return null;
  const { conflicts, limitations, ...points } = review;
  const lines = [conflicts, ...Object.values(points), limitations]
    .flatMap(asList)
    .map(lineOf)
    .filter(Boolean);
  if (lines.length === 0) return null;
  return (
    <Alert
      type="warning"
      showIcon
      title="与参考商品对照后，请核对这些内容"
      description={
        <ul className="plan-editor-lines">
          {lines.map(line => (
            <li key={line}>{line}</li>
          ))}
        </ul>
      }
    />
  );
}

/** A model words its findings as texts or as records of texts. */
function lineOf(finding: unknown): string {
  if (!isRecord(finding)) return asText(finding);
  const texts = Object.values(finding).map(part => asList(part).map(asText).join('、') || asText(part));
  return texts.filter(Boolean).join('；');
}
