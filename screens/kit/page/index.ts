/**
 * The parts of a page. Put together like this, a page needs no styles of its own:
 *
 *     <div className="page">
 *       <section className="panel page-bar controls">fields <div className="controls-end">buttons</div></section>
 *       <Card title="店铺列表" note="6 家" actions={<ActionButton>同步店铺</ActionButton>}>
 *         <p className="hint">What the seller should know here.</p>
 *         <ReadContent name="店铺" {...usePolled(5000, () => invokeInBackground('stores.list'))}>
 *           {stores => stores.length > 0 ? <StoreTable stores={stores} /> : <EmptyState title="还没有店铺" />}
 *         </ReadContent>
 *       </Card>
 *     </div>
 *
 * Content that doesn't change by itself is read with `useAnswer` in place of `usePolled`. `page.test.tsx` shows a list with
 * a filter. A page of forms has the class `form-page` as well. Fields and buttons in a row are in an element with the class
 * `controls`; those in the last cell of a table row are in `RowActions`. A short table that isn't antd's has the class
 * `plain-table`, and the last panel of a page, when it stays at the lower edge of the window, `lower-bar`.
 */
export { Card } from './card.tsx';
export { EmptyState, LoadingState } from './empty-and-loading.tsx';
export { FailedNotice, FailedState, NoMatchState } from './failed-and-no-match.tsx';
export { ReadContent } from './read-content.tsx';
export { RowActions, RowButton, RowMenu } from './row-actions.tsx';
export { ModelPrice, SampleNote, SampleTag, useModelPrice } from './sample-note.tsx';
