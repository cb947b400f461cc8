/*
 * Shows the changes of a link that wait for a decision, one band for each: a new title, new images
 * and new SKU texts. Each band compares the waiting change with what is adopted now and sends the
 * decision, adopt or discard, through the open round. The bands come straight from the round's
 * manual_changes, so a band goes once its change is no longer there. An image band can also exist
 * before there is an image, while it is being made or after that has failed, and then offers the
 * next step instead of adoption.
 */
import { ArrowRightOutlined } from '@ant-design/icons';
import type { ReactNode } from 'react';
import type { ImageChange, ImageEntry, ImageSlot, SkuTextRow } from '../../../contract/rounds/state.ts';
import { RunButton, useFocusInPlace } from '../../kit/actions/index.ts';
import { useIsClosed } from '../closed-reason.ts';
import { PlacedImage } from '../image-place.tsx';
import { changesPlace, newImagePlace } from '../places.ts';
import { nextStep } from '../redraw-image.ts';
import { TitleLength } from '../title-length.tsx';
import { useOpenRound, useRound } from '../use-round.ts';
import { imageFailureText } from './failures.ts';

/** What was changed in a link and isn't adopted yet: how it would look, and the only buttons that decide about it. */
export function LinkChanges({ linkId }: { linkId: string }) {
  // A link without changes has no entry. The empty object then leaves all three parts undefined,
  // and only the empty container is rendered, which keeps the place to which the focus can go.
  const { title, images, sku } = useRound(({ manual_changes }) => manual_changes[linkId]) ?? {};
  const slots = useRound(round => (round.images.links[linkId] as ImageEntry).slots);
  // The buttons go with their band. The seller goes on in the next one, or in the link.
  const bands = useFocusInPlace(changesPlace(linkId));
  return (
    <div className="round-changes" ref={bands}>
      {title && <TitleChange linkId={linkId} title={title.title} />}
      {images?.map(change => {
        // A change only names its slot. If the link has no such slot, no band is shown for it.
        const slot = slots.find(({ slot_id }) => slot_id === change.slot_id);
        return slot && <NewImage key={change.slot_id} linkId={linkId} slot={slot} change={change} />;
      })}
      {sku && <TextChange linkId={linkId} rows={sku.rows} />}
    </div>
  );
}

interface BandProps {
  /**
   * Set for image bands only, so that a button elsewhere can scroll to them.
   */
  id?: string;
  /** What it is, and that it isn't adopted. */
  title: string;
  hint: string;
  /** How it would look. */
  children: ReactNode;
  /** Undefined while there is nothing to decide about. */
  decide?(operation: 'save_and_adopt' | 'discard'): Promise<unknown>;
  /**
   * False hides only the button that adopts; discarding stays possible as long as decide is given.
   */
  canAdopt?: boolean;
  /** Another way out, before the others. */
  action?: ReactNode;
}

/**
 * The row of buttons is left out when there is neither an action nor a decision. A closed round or
 * link disables the deciding buttons but leaves them in sight.
 */
function Band({ id, title, hint, children, decide, canAdopt = true, action }: BandProps) {
  const isClosed = useIsClosed();
  return (
    <div className="round-change" id={id}>
      {children}
      <div>
        <h4>{title}</h4>
        <p className="hint">{hint}</p>
        {(action || decide) && (
          <div className="controls">
            {action}
            {decide && canAdopt && (
              <RunButton
                disabled={isClosed}
                uiRole="functional"
                size="small"
                icon={null}
                run={() => decide('save_and_adopt')}
              >
                保存并采用
              </RunButton>
            )}
            {decide && (
              <RunButton disabled={isClosed} size="small" run={() => decide('discard')}>
                放弃修改
              </RunButton>
            )}
          </div>
        )}
      </div>
    </div>
  );
}

function TitleChange({ linkId, title }: { linkId: string; title: string }) {
  const round = useOpenRound();
  // Missing or empty when the link has no title yet; then the new title stands alone, without the
  // old one and the arrow.
  const before = useRound(round => round.title.links[linkId]?.current_title);
  return (
    <Band
      title="新标题还没有采用"
      hint="采用后，这个链接才用新标题。"
      decide={operation => round.act('v2_manual_changes', { link_id: linkId, component: 'title', operation })}
    >
      <div className="round-new-title">
        {before && <p className="hint">{before}</p>}
        <p>
          {before && '→ '}
          {title} <TitleLength title={title} />
        </p>
      </div>
    </Band>
  );
}

interface NewImageProps {
  linkId: string;
  slot: ImageSlot;
  change: ImageChange;
}

/**
 * The buttons follow from version_id and the request. With a version there are adopt and discard.
 * Without one, a request in work has no buttons, an unknown one has only the query, and a failed,
 * stopped or not found one has the next step and discard.
 */
function NewImage({ linkId, slot, change }: NewImageProps) {
  const round = useOpenRound();
  const isClosed = useIsClosed();
  const { slot_id } = slot;
  const { version_id, request } = change;
  const isWorking = request.state === 'generating' || request.state === 'querying';
  // Tells the seller's own image from a redrawn one, as only the text for a redrawn one speaks of
  // charges.
  const isOwn = slot.versions.find(version => version.version_id === version_id)?.source === 'seller';
  // Worked out on each render, though its button is only shown while there is no version and
  // nothing is in work.
  const step = nextStep(round, linkId, slot, change);
  const [title, hint] = titleAndHint(`图片${slot.display_index}`, change, isOwn);
  return (
    <Band
      title={title}
      hint={hint}
      id={newImagePlace(linkId, slot_id)}
      canAdopt={version_id !== ''}
      // An image that may be paid isn't given up before it was asked for.
      decide={
        isWorking || request.state === 'unknown'
          ? undefined
          : operation =>
              round.act('v2_manual_changes', { link_id: linkId, component: 'images', operation, slot_id })
      }
      action={
        version_id === '' &&
        !isWorking && (
          <RunButton size="small" disabled={isClosed} run={step.run}>
            {step.text}
          </RunButton>
        )
      }
    >
      <div className="round-new-image">
        {slot.current_version_id && <PlacedImage linkId={linkId} slot={slot} />}
        <ArrowRightOutlined aria-hidden />
        <PlacedImage linkId={linkId} slot={slot} change={change} />
      </div>
    </Band>
  );
}

/**
 * The order of the checks matters. A finished version comes first, whatever its request says;
 * stopped and querying come next, because imageFailureText has no text for them and they would
 * otherwise read as being redrawn.
 */
function titleAndHint(
  name: string,
  { version_id, request }: ImageChange,
  isOwn: boolean,
): [title: string, hint: string] {
  const kept = '放弃后也能在“高级”的“图片工具”里换回';
  if (version_id)
    return isOwn
      ? [`${name}换成自己的图，还没有采用`, `${kept}。`]
      : [`${name}重画好了，还没有采用`, `${kept}，不会再收费。`];
  if (request.state === 'stopped') return [`${name}没有重画`, '重画已停止，现在的图片不变。'];
  if (request.state === 'querying') return [`正在查询${name}的重画结果`, '现在的图片不变。'];
  // Filled for failed, unknown and not_found. What is left without a reason is taken as still
  // being drawn.
  const reason = imageFailureText(request);
  return reason
    ? [`${name}没有重画好`, reason]
    : [`正在重画${name}`, '现在的图片不变，做好后由你决定用哪张。'];
}

function TextChange({ linkId, rows }: { linkId: string; rows: SkuTextRow[] }) {
  const round = useOpenRound();
  // Undefined when the link has no SKU entry; each row then counts as changed.
  const adopted = useRound(({ sku }) => sku.links[linkId]?.rows);
  // Rows are compared by position, so both lists must be in the same order. A row beyond the end
  // of the adopted list already differs in value1, and the second comparison, which reads adopted
  // without a check, isn't reached. If only value2 of the third of five rows differs, one row is
  // listed.
  const changed = rows.filter(
    ({ value1, value2 }, index) => value1 !== adopted?.[index]?.value1 || value2 !== adopted[index].value2,
  );
  // With no differing row the band still appears, with another title and no table, so that saved
  // changes equal to the adopted texts can be decided about too.
  return (
    <Band
      title={changed.length > 0 ? `${changed.length} 个SKU的新文案还没有采用` : 'SKU文案的修改还没有采用'}
      hint="采用前，这个链接还是原来的文案。"
      decide={operation => round.texts(linkId).saveLinkSkuChanges(operation)}
    >
      {changed.length > 0 && (
        <div className="round-new-texts">
          <table className="plain-table">
            <thead>
              <tr>
                <th>SKU编码</th>
                <th>规格一</th>
                <th>规格二</th>
              </tr>
            </thead>
            <tbody>
              {changed.map(({ code, value1, value2 }, index) => (
                <tr key={index}>
                  <td>{code}</td>
                  <td>{value1}</td>
                  <td>{value2}</td>
                </tr>
              ))}
            </tbody>
          </table>
        </div>
      )}
    </Band>
  );
}
