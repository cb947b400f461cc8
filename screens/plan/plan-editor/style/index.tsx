/*
 * Shows the image style of each store that the listing targets and lets the seller edit it, save
 * it and have the plan follow it. An adopted plan shows its frozen profiles instead, and a listing
 * without stores asks for one. Otherwise the editor reads the profiles and merges them with the
 * revisions saved here and the product's unsaved edits. The radio list, the fields and the binding
 * tag all work from that one merged list.
 */
import { Radio } from 'antd';
import { useState } from 'react';
import type { StoreStyleProfile } from '../../../../contract/images/store-styles.ts';
import { ActionButton } from '../../../kit/actions/index.ts';
import { invokeInBackground } from '../../../kit/command.ts';
import { Card, EmptyState, FailedNotice, FailedState, LoadingState } from '../../../kit/page/index.ts';
import { StatusTag } from '../../../kit/state-colors.tsx';
import { READ_LIMIT } from '../../../kit/time-limit.ts';
import { isTypingTaken } from '../../../kit/unsaved-texts.ts';
import { useAnswer } from '../../../kit/use-answer.ts';
import { useStoreNames } from '../../store-names.ts';
import type { Editor } from '../editor.ts';
import { CHOOSE_STORE, takeWay } from '../where-to-settle.ts';
import { Binding, FrozenStyles, hasOwnLook, OWN_LOOK } from './adopt-store-style.tsx';
import { saveStyle } from './save-style.ts';
import { StyleFields } from './style-fields.tsx';
import { bindingState, planStoreIds, type StoreStyle, storeStyles, styleText } from './styles.ts';
import './store-style.css';

const TITLE = '店铺视觉风格';
const BINDING_TAGS = {
  none: <StatusTag kind="neutral">未采用</StatusTag>,
  current: <StatusTag kind="success">已采用</StatusTag>,
  outdated: <StatusTag kind="warning">待重新采用</StatusTag>,
};

/** How the images of the listing's stores look, and whether the plan follows that. */
export function StylePart({ editor }: { editor: Editor }) {
  const { plan, isAdopted } = editor.facts;
  // Here the profiles come from the plan itself, so revisions that a store got later don't show.
  if (isAdopted)
    return (
      <Card title={TITLE}>
        <FrozenStyles profiles={plan?.style_profiles ?? []} />
        {hasOwnLook(editor) && <p className="hint">{OWN_LOOK}</p>}
      </Card>
    );
  const stores = planStoreIds(editor.job.form);
  // Without a plan there is only the text that asks for one; the button to choose a store appears
  // once a plan exists.
  if (stores.length === 0)
    return (
      <Card title={TITLE}>
        <EmptyState
          title="未选择目标店铺，不能绑定店铺视觉风格。"
          text={plan ? '' : '请先生成商品方案，再选择店铺。'}
          actions={
            plan && (
              <ActionButton uiRole="functional" onClick={() => takeWay(editor, CHOOSE_STORE)}>
                {CHOOSE_STORE.label}
              </ActionButton>
            )
          }
        />
      </Card>
    );
  // The ids come without duplicates and sorted, so reordering the stores in the form keeps the
  // key. Adding or removing one remounts the editor, which resets the chosen store and the
  // revisions in `added`.
  return <StyleEditor key={stores.join()} editor={editor} stores={stores} />;
}

function StyleEditor({ editor, stores }: { editor: Editor; stores: string[] }) {
  const { product, state, facts } = editor;
  const nameOf = useStoreNames();
  const { id } = product;
  const { content, failure, read } = useAnswer(id, () =>
    invokeInBackground('sop.preparation_style_profiles', { id }, READ_LIMIT),
  );
  /** Those that were saved here since the last read. */
  const [added, add] = useState<StoreStyleProfile[]>([]);
  const [chosen, choose] = useState(stores[0]);

  // A failure takes the whole card only while nothing was read. Once there is content, a failed
  // read shows as a notice below the fields and the editor stays usable. The hooks must stay above
  // this return.
  if (!content)
    return (
      <Card title={TITLE}>
        {failure ? (
          <FailedState title="没能读到店铺风格" reason={failure} retry={read} />
        ) : (
          <LoadingState text="正在读取店铺风格…" />
        )}
      </Card>
    );

  // The highest revision of a store wins, and on a tie the later entry does, so a revision that is
  // in both lists after another read does no harm.
  const styles = storeStyles(stores, [...content, ...added], state.unsaved.store_styles);
  // Compares saved revisions only, so typing doesn't change the tag. With both stores bound at
  // revision 1, saving revision 2 for one of them brings a digest the plan lacks, and the tag
  // turns to outdated.
  const binding = bindingState(styles, facts.plan?.style_profiles ?? []);
  const shown = styles.find(({ store }) => store === chosen) ?? styles[0];
  if (!shown) return null;

  // Gives the style on screen to all targets, whatever style they had: one store for the plain
  // save, all of them for the shared one.
  async function save(targets: typeof styles): Promise<void> {
    if (!shown || !isTypingTaken()) return;
    const saved = await saveStyle(product, shown.visual, targets, nameOf);
    // Saving stops at the first failure, so with two targets and the second refused, one revision
    // is added here and the profiles are read again.
    add(known => [...known, ...saved]);
    // Somebody else may have saved another revision meanwhile.
    if (saved.length < targets.length) read();
  }

  return (
    <Card title={TITLE} note={BINDING_TAGS[binding]}>
      <p className="hint">图片的背景、商品大小和留白。多家店铺共用一套图片，风格要一致。</p>
      <StoreList
        styles={styles}
        chosen={shown.store}
        choose={store => isTypingTaken() && choose(store)}
        nameOf={nameOf}
      />
      <StyleFields key={shown.store} editor={editor} style={shown} styles={styles} save={save} />
      <Binding editor={editor} styles={styles} binding={binding} />
      {failure && <FailedNotice inForm title="店铺风格没有更新" reason={failure} retry={read} />}
    </Card>
  );
}

interface ListProps {
  styles: StoreStyle[];
  /** The store whose style is open below. */
  chosen: string;
  /**
   * May be ignored while a typed text can't be taken; the radio is controlled, so it then stays on
   * the old store.
   */
  choose(store: string): void;
  nameOf(store: string): string;
}

/** All stores of the listing, so that the seller sees where they disagree. */
function StoreList({ styles, chosen, choose, nameOf }: ListProps) {
  return (
    <Radio.Group
      className="style-stores"
      aria-label="视觉风格店铺"
      value={chosen}
      onChange={({ target }) => choose(target.value)}
    >
      {styles.map(({ store, saved, isEdited }) => (
        <Radio key={store} value={store}>
          <b>{nameOf(store)}</b>
          <span>{saved ? styleText(saved.visual) : '还没有保存风格'}</span>
          {saved && <small>版本 {saved.revision}</small>}
          {(saved || isEdited) && <StatusTag status={isEdited ? '未保存' : '已保存'} />}
        </Radio>
      ))}
    </Radio.Group>
  );
}
