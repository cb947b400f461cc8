/*
 * Polls for image requests that ended without an image and lists each as an alert, with ways to
 * its product's images and, where allowed, to an export. The product names come from a second
 * read, asked for under a key made of the job ids. The card waits for the first names, but if they
 * can't be read it appears all the same, with the plan's label in place of the name.
 */
import { Alert } from 'antd';
import type { DiagnosticsEntry, DiagnosticsView } from '../../contract/images/provider-diagnostic.ts';
import { sellerText } from '../../contract/seller-texts/index.ts';
import { ActionButton, RunButton } from '../kit/actions/index.ts';
import { invokeInBackground } from '../kit/command.ts';
import { userErrorText } from '../kit/error-text.ts';
import type { Navigate } from '../kit/navigate.ts';
import { Card, FailedNotice } from '../kit/page/index.ts';
import { usePolled } from '../kit/polling.ts';
import { withoutServiceCode } from '../kit/service-code.ts';
import { SELECTED_PLAN, writeStored } from '../kit/storage.ts';
import { tellFailure } from '../kit/tell-failure.ts';
import { NO_LIMIT, READ_LIMIT } from '../kit/time-limit.ts';
import { useAnswer } from '../kit/use-answer.ts';
import { REFRESH_MS } from './use-run-records.ts';

/** Requests to image services that gave no image. As long as there are none, nothing is shown. */
export function ImageRequests({ navigate }: { navigate: Navigate }) {
  const { content = [], failure, read } = usePolled(REFRESH_MS, readRequests);
  // Each job counts once, in order of appearance: the jobs a, b, a give "a b". A poll that finds
  // the same jobs in the same order thus leaves the key as it was.
  const products = [...new Set(content.map(({ job_id }) => job_id))].join(' ');
  // Without requests the text is empty, and the key becomes null.
  const { content: names, reading } = useAnswer(products || null, readProductNames, '');
  return (
    <>
      {content.length > 0 && (names || !reading) && (
        <Card title="没有收到的图片" note={`${content.length} 张`}>
          <div className="image-requests">
            {content.map(request => (
              <ImageRequest
                key={`${request.plan_id} ${request.slot_id}`}
                product={names?.get(request.job_id) || request.plan_label}
                request={request}
                navigate={navigate}
              />
            ))}
          </div>
        </Card>
      )}
      {failure && <FailedNotice title="图片的记录暂时没有更新" reason={failure} retry={read} />}
    </>
  );
}

/** The newest first. */
async function readRequests(): Promise<DiagnosticsEntry[]> {
  // An answer that isn't a list counts as no requests. The views are joined and then reversed as a
  // whole, so [1, 2] and [3] become 3, 2, 1. This gives the newest first only if views and their
  // entries arrive oldest first.
  const views = await invokeInBackground('sop.image_status', { diagnostics_only: true }, READ_LIMIT);
  return Array.isArray(views)
    ? (views as DiagnosticsView[]).flatMap(view => view.diagnostics).toReversed()
    : [];
}

/** By their ids. */
async function readProductNames(): Promise<ReadonlyMap<string, string | undefined>> {
  // The request names no jobs, so the map may hold more than are on show. An empty name is passed
  // over like an absent one: first the preparation's name, then the form's title, then the code.
  const jobs = await invokeInBackground('sop.list', { rows: true }, READ_LIMIT);
  return new Map(
    jobs.map(({ id, code, form, preparation }) => [id, preparation?.name || form?.title || code]),
  );
}

interface RequestProps {
  request: DiagnosticsEntry;
  /** Its name. */
  product: string;
  navigate: Navigate;
}

/**
 * For a fault that the program found itself, the service's next action is ignored and the seller
 * is sent to the images page. The same advice is used when the service's next action is empty.
 */
function ImageRequest({ request, product, navigate }: RequestProps) {
  const { job_id, plan_id, slot_id, slot_label, error, exportable, diagnostic_status } = request;
  const { result_state, category, category_label, next_action, ...answer } = request.provider_diagnostic;
  const { model_id, http_status, provider_request_id, provider_code, provider_message } = answer;
  // Only a rejection is shown as an error. Any other result, an absent one too, is a warning.
  const isRejected = result_state === 'rejected';
  // The service has said nothing about it, but the program has found a fault.
  const isOwnFault = diagnostic_status === 'not_recorded' && error !== '';
  // An empty label falls back to the category. If that is empty as well, the title says that the
  // result is unknown.
  const reason = isOwnFault
    ? userErrorText(withoutServiceCode(error))
    : sellerText(category_label || category || '');
  // The product is stored before the page changes, so that the selection is already in place when
  // `plan-images` opens.
  const openImages = () => {
    writeStored(SELECTED_PLAN, job_id);
    return navigate('plan-images');
  };
  // Runs under `NO_LIMIT`, unlike the reads above; a failure goes to `tellFailure`.
  const save = () =>
    invokeInBackground('sop.image_recovery_export', { plan_id, slot_id }, NO_LIMIT).catch(tellFailure);
  return (
    <Alert
      type={isRejected ? 'error' : 'warning'}
      showIcon
      title={`${product} · ${slot_label}：${reason || '结果未知'}`}
      description={
        <>
          下一步：{(!isOwnFault && sellerText(next_action ?? '')) || '到“商品图片”核对这张图片'}
          <details>
            <summary>查看原始信息</summary>
            模型：{model_id || '未记录'} · HTTP状态：{http_status ?? '未返回'} · 请求编号：
            {provider_request_id || '未返回'}
            <br />
            错误码：{provider_code || '未记录'} · {provider_message || error || '未记录'}
          </details>
        </>
      }
      action={
        <div className="controls">
          {exportable && (
            <RunButton size="small" run={save}>
              导出核对信息
            </RunButton>
          )}
          <ActionButton size="small" onClick={() => void openImages()}>
            查看图片
          </ActionButton>
        </div>
      }
    />
  );
}
