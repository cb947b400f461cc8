/*
 * Lets the seller write a title, recover from a failed one, go back to an earlier version and see
 * what a model has understood. A typed title is only staged and waits for adoption, whereas going
 * back to a version is sent as an action at once. The field, the list of versions and the facts
 * below it are all drawn from the title entry of the round, with a staged title taking precedence
 * in the field.
 */
import { Input } from 'antd';
import { typedTitle } from '../../../contract/listings/emoji-and-length.ts';
import type { TitleEntry } from '../../../contract/rounds/state.ts';
import { RunButton } from '../../kit/actions/index.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { StatusTag } from '../../kit/state-colors.tsx';
import { useTypedText } from '../../kit/typed-text.ts';
import { useIsClosed } from '../closed-reason.ts';
import { LinkButton } from '../link-button.tsx';
import { TitleLength } from '../title-length.tsx';
import { useOpenRound, useRound } from '../use-round.ts';
import { titleUnderstandingRows } from './title-understanding.ts';

/** The title of a link: what the seller writes, what it was before, and how a model has understood the product. */
export function TitleTools({ linkId }: { linkId: string }) {
  const isClosed = useIsClosed();
  const round = useOpenRound();
  const entry = useRound(({ title }) => title.links[linkId] as TitleEntry);
  // Undefined when no title is staged. Then the field starts from the title in use.
  const staged = useRound(({ manual_changes }) => manual_changes[linkId]?.title?.title);
  const field = useTypedText({
    value: staged ?? entry.current_title,
    // The text is checked before it is staged, so an empty title throws here and never reaches the
    // round.
    send: text => round.stageTitle(linkId, writtenTitle(text)),
    sentence: true,
  });
  const { versions, current_version_id, status } = entry;
  const lost = lostRequest(entry);
  // A stopped title is treated like a failed one: both can be retried, and the title in use can be
  // kept if there is one.
  const hasFailed = status.status === 'failed' || status.status === 'stopped';
  // Serves two buttons. Going back passes an older version, and keeping the title passes the one
  // that is current already.
  const use = (version_id: string) =>
    round.act('v2_title', { link_id: linkId, operation: 'switch', version_id });

  return (
    <div className="link-title-tools">
      <section aria-label="改标题">
        <div className="controls">
          <Input
            {...field}
            aria-label="新标题"
            placeholder={status.status === 'generating' ? '标题正在生成，也可以自己写' : '自己写一个标题'}
            disabled={isClosed}
          />
          <TitleLength title={field.value} />
          {hasFailed && (
            <RunButton
              disabled={isClosed}
              run={() => round.act('v2_generate', { link_id: linkId, component: 'title', retry: true })}
            >
              重试标题
            </RunButton>
          )}
          {hasFailed && entry.current_title && (
            <RunButton disabled={isClosed} run={() => use(current_version_id)}>
              保留原标题
            </RunButton>
          )}
          {lost && (
            <RunButton
              disabled={isClosed}
              run={() =>
                round.act('v2_title', { link_id: linkId, operation: 'query_origin', request_id: lost })
              }
            >
              查询原标题请求
            </RunButton>
          )}
        </div>
        <p className="hint">
          {hasFailed && status.error ? userErrorText(status.error) : '写好后按回车。采用后才会换成新标题。'}
        </p>
      </section>
      {versions.length > 1 && (
        <section aria-label="标题历史">
          <h3>标题历史</h3>
          <ul className="link-title-versions">
            {versions.toReversed().map(version => (
              <li key={version.version_id}>
                <span>{version.text}</span>
                <span className="hint">
                  {[...version.text].length} 字{version.analysis === null && ' · 自己写的'}
                </span>
                {version.version_id === current_version_id ? (
                  <StatusTag kind="success">使用中</StatusTag>
                ) : (
                  <LinkButton aria-label={`换回 ${version.text}`} run={() => use(version.version_id)}>
                    换回
                  </LinkButton>
                )}
              </li>
            ))}
          </ul>
        </section>
      )}
      <Understanding entry={entry} />
    </div>
  );
}

/** What the seller has typed, as a title. An empty one would leave the listing without any. */
function writtenTitle(text: string): string {
  // Trimmed before the check, so that a text of nothing but spaces is refused too.
  const title = typedTitle(text).trim();
  if (!title) throw new Error('请填写标题');
  return title;
}

/** The id of a request for the title whose outcome can be asked for. */
function lostRequest({ request }: TitleEntry): string {
  // A title without a request falls back to an empty object, which leads to an empty id below.
  const { request_id = '', state } = request ?? {};
  // The empty id hides the button that asks again. A request that is unknown or failed gives its
  // id; one in any other state gives none.
  return state === 'unknown' || state === 'failed' ? request_id : '';
}

/** Of the present title, or of the last one that a model has written. */
function Understanding({ entry: { versions, current_version_id } }: { entry: TitleEntry }) {
  // May find nothing, for instance while no version is in use, so the next line must do without
  // it.
  const current = versions.find(({ version_id }) => version_id === current_version_id);
  // A title the seller wrote has no analysis. If versions 1 and 2 come from a model and the
  // seller's version 3 is in use, the analysis of version 2 is shown.
  const analysis = current?.analysis ?? versions.findLast(({ analysis }) => analysis)?.analysis;
  const rows = analysis ? titleUnderstandingRows(analysis) : [];
  return (
    <section aria-label="模型对原标题的理解">
      <h3>模型对原标题的理解</h3>
      {rows.length === 0 ? (
        <p className="hint">未提供</p>
      ) : (
        <dl className="link-title-facts">
          {rows.map(({ key, label, text }) => (
            <div key={key}>
              <dt>{label}</dt>
              <dd>{text}</dd>
            </div>
          ))}
        </dl>
      )}
    </section>
  );
}
