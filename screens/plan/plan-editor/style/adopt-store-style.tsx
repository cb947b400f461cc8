/*
 * Shows whether the plan's images follow the stores' styles, and lets the seller adopt the latest
 * ones or drop them. Both buttons go through `bindStyles`, where an empty list drops them. For an
 * adopted plan, `FrozenStyles` lists the profiles it was given, with their revisions.
 */
import { plannedImages } from '../../../../contract/images/plan-draft.ts';
import type { StoreStyleProfile } from '../../../../contract/images/store-styles.ts';
import { RunButton } from '../../../kit/actions/index.ts';
import { DESIGNED } from '../../images/edit-planned-images.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import { useStoreNames } from '../../store-names.ts';
import type { Editor } from '../editor.ts';
import { BIND_PLACE, bindStyles } from './save-style.ts';
import { type BindingState, type StoreStyle, stylesAgree, styleText } from './styles.ts';

interface Props {
  editor: Editor;
  styles: StoreStyle[];
  binding: BindingState;
}

/**
 * As a `Record` over `BindingState`, this doesn't compile when a state has no text.
 */
const BINDING_TEXTS: Record<BindingState, string> = {
  none: '方案还没有采用店铺风格，图片按商品自己的规划制作。',
  current: '方案的图片按店铺现在的风格制作。',
  outdated: '店铺或风格在采用后有改动，请重新采用。',
};

/** A suite that is designed as a whole has a look of its own. */
export const OWN_LOOK = 'AI图片的风格是整套一起设计的，不按店铺风格制作。';

/** Whether the plan's images follow the styles. */
export function Binding({ editor, styles, binding }: Props) {
  const { product, state, editable } = editor;
  // A look of its own goes first, since the state of the stores' styles doesn't matter then.
  const problem = hasOwnLook(editor) ? OWN_LOOK : whyNotBound(styles);
  // Being up to date closes the button but is no problem, so it is added here and not to
  // `problem`, which would mark the text above as one.
  const reason = problem || (binding === 'current' ? '方案已采用最新的风格' : '');
  return (
    <div className="style-binding">
      <p className={problem || binding === 'outdated' ? 'style-problem' : 'hint'}>
        {problem || BINDING_TEXTS[binding]}
      </p>
      <div className="controls">
        <RunButton
          uiRole="functional"
          disabled={!editable || reason !== ''}
          disabledReason={editable ? reason : undefined}
          run={() => bindStyles(product, styles)}
        >
          采用各店铺最新视觉风格版本
        </RunButton>
        {binding !== 'none' && (
          <RunButton disabled={!editable} run={() => bindStyles(product, [])}>
            不再采用
          </RunButton>
        )}
      </div>
      <OutcomeLine outcome={state.outcomes[BIND_PLACE]} />
    </div>
  );
}

export function hasOwnLook({ job }: Pick<Editor, 'job'>): boolean {
  return plannedImages(job).image_system_version === DESIGNED.image_system_version;
}

/** Empty when the plan can follow the styles. */
function whyNotBound(styles: StoreStyle[]): string {
  // Missing styles are reported before disagreement: with three stores of which two have saved a
  // style, the text says that one is left, whether or not those two agree.
  const missing = styles.filter(({ saved }) => !saved).length;
  if (missing > 0) return `还有 ${missing} 家店铺没有保存风格，保存后才能采用。`;
  return stylesAgree(styles) ? '' : '各店铺的风格不一致，请选好一家，再用于全部店铺。';
}

/** What an adopted plan follows. */
export function FrozenStyles({ profiles }: { profiles: StoreStyleProfile[] }) {
  // Has to stay above the early return, because React needs the same hooks in the same order on
  // each render.
  const nameOf = useStoreNames();
  if (profiles.length === 0) return <p className="hint">已采用方案冻结店铺风格：没有。</p>;
  return (
    <>
      <p className="hint">已采用方案冻结店铺风格：</p>
      <ul className="style-frozen">
        {profiles.map(({ store_id, revision, visual }) => (
          <li key={store_id}>
            <b>{nameOf(store_id)}</b>
            <span>{styleText(visual)}</span>
            <small>版本 {revision}</small>
          </li>
        ))}
      </ul>
    </>
  );
}
