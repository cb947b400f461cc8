/*
 * Draws the card in which the listing is checked before adoption. ListingCard derives everything
 * afresh from the editor on each render: it first counts what is still open, then uses that count
 * for the note and shows most points next to the part they concern. stepsOf supplies the remaining
 * steps by page and drops those that are counted or shown on their own, so that one problem isn't
 * counted twice. The buttons change nothing in the listing; they lead to the page or the settings
 * where the change is made.
 */
import { SettingOutlined } from '@ant-design/icons';
import { categoryNames } from '../../../../contract/listings/drafts.ts';
import { isPrice, LOSS } from '../../../../contract/money.ts';
import type { PlanPage } from '../../../../contract/pages.ts';
import type { RuleHit } from '../../../../contract/products/forbidden-words.ts';
import { isSoldAtLoss } from '../../../../contract/readiness/skus.ts';
import { ActionButton } from '../../../kit/actions/index.ts';
import { Card } from '../../../kit/page/index.ts';
import { writePageState } from '../../../kit/page-state.ts';
import { StatusTag } from '../../../kit/state-colors.tsx';
import { photoStep } from '../../photos/skus-without-photo.ts';
import { ForbiddenWords } from '../../plan-editor/check/forbidden-words-found.tsx';
import { OpenPoint } from '../../plan-editor/check/open-point-line.tsx';
import type { Editor } from '../../plan-editor/editor.ts';
import { planSections, priceStep, skuTextStep } from '../../steps-before-adoption.ts';
import { currentCopyValue } from '../texts/current-text.ts';
import { allColumnsOf, showSku } from '../texts/sku-focus.ts';
import { AdoptedVersion } from './adopted-version.tsx';
import { ListedSkus } from './sku-list.tsx';

/** What buyers will read, with what is missing or forbidden in it. */
export function ListingCard({ editor, oneclick }: { editor: Editor; oneclick?: string }) {
  const { job, facts, navigate } = editor;
  // An adopted plan shows no forbidden words here, and the sum below leaves them out in the same
  // case. Keep both conditions alike, or the count will name points that can't be found in the
  // card.
  const hits = facts.isAdopted ? [] : facts.hits;
  // The plan brings the words and the category.
  const steps = facts.plan ? stepsOf(editor) : {};
  // A form without a list of SKUs counts as 0 here and in the next two counts.
  const unpriced = job.form.skus?.filter(({ price }) => !isPrice(price)).length ?? 0;
  // Only a stock of exactly 0 counts. A stock that was never filled in isn't reported as sold out.
  const soldOut = job.form.skus?.filter(({ stock }) => stock === 0).length ?? 0;
  // Selling at a loss is a warning, not an open point: this number stays out of the sum and only
  // changes the note.
  const atLoss = job.form.skus?.filter(isSoldAtLoss).length ?? 0;
  const refused = skuTextStep(job);
  // Adds up single faults, not SKUs: one without a price and with a stock of 0 counts twice.
  // Photos and refused SKU texts add at most 1 each, however many SKUs they concern. Two steps,
  // one open forbidden word before adoption and three SKUs without a price give 2 + 1 + 3 = 6.
  const open =
    Object.keys(steps).length +
    Number(photoStep(job) !== undefined) +
    Number(oneclick !== undefined) +
    facts.openHits.length * Number(!facts.isAdopted) +
    unpriced +
    soldOut +
    Number(refused !== undefined);
  // Each call shows the hits of its own fields below the text they belong to. A field that no call
  // names would have its hits counted but not shown.
  const hitsIn = (...fields: RuleHit['field'][]) => (
    <ForbiddenWords editor={editor} hits={hits.filter(({ field }) => fields.includes(field))} />
  );
  // Looks up the step of a page and draws it with a button that leads there. A page without a step
  // draws nothing.
  const point = (page: PlanPage, button: string) => {
    const text = steps[page];
    return text && <OpenPoint text={text} button={button} open={() => navigate(page)} />;
  };
  // Used only when the count is 0 and there is a plan. With two SKUs sold at a loss it asks the
  // seller to check the prices instead of saying that all is done.
  const nothingOpen = atLoss > 0 ? `${atLoss} 个SKU${LOSS}，请核对售价` : '没有违禁词，没有要处理的';
  // Picks the first SKU and, if some are sold out, sets the state of the columns. Both happen
  // before the page changes, so that they are in place when the copy page opens. Without SKUs it
  // only changes the page.
  const openSkus = () => {
    const [first] = job.form.skus ?? [];
    if (first) showSku(job, first.id);
    if (soldOut > 0) writePageState(allColumnsOf(job), true);
    void navigate('plan-copy');
  };
  const points = currentCopyValue('selling_points', job);
  const description = currentCopyValue('description', job);
  return (
    <Card
      title="方案检查"
      note={
        open > 0 ? (
          <StatusTag status="待处理">{open} 处待处理</StatusTag>
        ) : facts.plan ? (
          nothingOpen
        ) : (
          '生成后在这里核对并采用'
        )
      }
      actions={
        <ActionButton
          size="small"
          icon={<SettingOutlined />}
          onClick={() => editor.open(facts.plan ? 'check' : 'contents')}
        >
          方案设置
        </ActionButton>
      }
    >
      <div className="checked-listing">
        <div>
          <h3>{currentCopyValue('title', job) || job.preparation.name}</h3>
          {hitsIn('title')}
          <p className="checked-category">{categoryAndAttributes(editor)}</p>
          {point('plan-basic', '去补资料')}
          {points.length > 0 && (
            <ul>
              {points.map(({ text }, index) => (
                <li key={index}>{text}</li>
              ))}
            </ul>
          )}
          {hitsIn('selling_points')}
          {description && <p className="checked-description">{description}</p>}
          {hitsIn('description', 'audiences', 'images')}
          {point('plan-copy', '去改文案')}
          <div className="controls">
            <ActionButton size="small" onClick={() => void navigate('plan-copy')}>
              改文案
            </ActionButton>
            <ActionButton size="small" onClick={() => void navigate('plan-basic')}>
              改类目和属性
            </ActionButton>
          </div>
        </div>
        <div>
          <ListedSkus editor={editor} />
          {hitsIn('sku_copy')}
          {refused && <OpenPoint text={refused} button="去修改" open={() => navigate('plan-copy')} />}
          <div className="controls">
            <ActionButton size="small" onClick={openSkus}>
              改SKU和价格
            </ActionButton>
            {unpriced > 0 && <span className="open-point">{unpriced} 个SKU缺售价</span>}
            {soldOut > 0 && <span className="open-point">{soldOut} 个SKU没有货</span>}
          </div>
        </div>
      </div>
      <AdoptedVersion editor={editor} />
    </Card>
  );
}

/** What the seller does next in the sections. Forbidden words, SKUs and photos say it at their own places. */
function stepsOf({ job, state, facts }: Editor): Partial<Record<PlanPage, string>> {
  // True when the finished copy has hits. The words are then listed at their texts, and a step
  // that repeats them is superfluous.
  const isAboutWords = job.preparation.copy_info?.completed && facts.hits.length > 0;
  // An empty array drops a section from the result. Steps about prices and SKU texts are
  // recognised by comparing them with what priceStep and skuTextStep return for the same job, so
  // the sections must use exactly these values.
  const open = planSections(job, state.unsaved).flatMap(({ page, step }) => {
    if (!step || page === 'plan-images') return [];
    if (step === priceStep(job) || step === skuTextStep(job)) return [];
    return page === 'plan-copy' && isAboutWords && step.includes('违禁词') ? [] : [[page, step] as const];
  });
  // The pages become keys, so there is one step for each page, and the number of keys is the
  // number of steps in the sum above.
  return Object.fromEntries(open);
}

/**
 * Joins the filled parts on one line and leaves out empty ones. Categories A and C with an empty
 * one between them and the attribute 颜色 with the value 红 give "A / C · 颜色 红".
 */
function categoryAndAttributes({ job: { form } }: Editor): string {
  const category = categoryNames(form).filter(Boolean).join(' / ') || '还没有类目';
  const attributes = form.attributes
    ?.filter(({ value }) => value)
    .map(({ name, value }) => `${name} ${value}`);
  return [category, ...(attributes ?? [])].join(' · ');
}
