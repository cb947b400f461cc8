/*
 * Lets the seller choose, for each domain of images, a set of photos whose style is followed, and
 * one of them as the primary. All choices live in the draft: the handlers build new objects from
 * the props and pass them to editDraft. The set of a domain, its primary and the roles of the
 * photos depend on each other, so choose renews them in a single edit. Switching the mode hides
 * the sets but leaves them in the draft.
 */
import { Radio, Select } from 'antd';
import {
  type ImageDraft,
  type MaterialSelection,
  STYLE_ROLES,
} from '../../../../contract/images/plan-draft.ts';
import type { DomainReferences } from '../../../../contract/images/planned-image.ts';
import { STYLE_DOMAINS, type StyleDomain } from '../../../../contract/images/source-images.ts';
import { RunButton } from '../../../kit/actions/index.ts';
import { addPhotoFor, editDraft } from '../edit-planned-images.ts';
import { photoLabel, photoOption, type SuiteProps } from './suite-photos.tsx';

const DOMAIN_NAMES: Record<StyleDomain, string> = {
  hero: '主图风格参考',
  detail: '详情风格参考',
  sku: 'SKU风格参考',
};

/** What the images follow, in a few words. */
export function styleNote({ reference_mode, style_references }: ImageDraft): string {
  // Counts photos, not choices: with a and b for hero and b again for detail, the set holds two.
  // Photos that remain in the draft while the mode is 'none' don't show up in the note.
  const photos = new Set(STYLE_DOMAINS.flatMap(domain => style_references[domain].asset_ids));
  return reference_mode === 'reference' && photos.size > 0 ? `${photos.size} 张参考图` : '系统默认';
}

/** The photos whose style the images follow, for each kind of image. */
export function StyleReferences({ product, draft, photos = [], editable }: SuiteProps) {
  const { reference_mode, style_references, style_primary_edits, material_selection } = draft;
  const { asset_roles } = material_selection;
  const isUsed = reference_mode === 'reference';
  // Looks at the sets alone, not at the mode, so the hint also appears when the seller has just
  // switched to references and chosen none.
  const isEmpty = STYLE_DOMAINS.every(domain => style_references[domain].asset_ids.length === 0);
  const references = photos.filter(({ role }) => role === 'style_reference');

  // Takes the complete new set of a domain, not a single addition, and works out from the old one
  // what has left.
  const choose = (domain: StyleDomain, asset_ids: string[]) => {
    const { asset_ids: before, primary_asset_id: primary } = style_references[domain];
    const left = before.filter(id => !asset_ids.includes(id));
    // Later entries win. Photos that left the set fall back to the general role, those in the new
    // set get the role of the domain, and the roles of all other photos stay as they were.
    const roles: MaterialSelection['asset_roles'] = {
      ...asset_roles,
      ...Object.fromEntries(left.map(id => [id, 'style_reference' as const])),
      ...Object.fromEntries(asset_ids.map(id => [id, STYLE_ROLES[domain]])),
    };
    const [only, ...others] = asset_ids;
    // The primary must be a member of the set. It stays as long as it is still chosen; otherwise a
    // single remaining photo takes over, and with several the seller has to pick. From a and b
    // with primary a, leaving only b makes b the primary, while changing to b and c gives null, as
    // does an empty set.
    const stays = primary !== null && asset_ids.includes(primary);
    const chosen: DomainReferences = {
      asset_ids,
      primary_asset_id: stays ? primary : others.length === 0 ? (only ?? null) : null,
    };
    editDraft(product, {
      material_selection: { ...material_selection, asset_roles: roles },
      style_references: { ...style_references, [domain]: chosen },
    });
  };
  // Besides the new primary, this notes that the seller has decided it. Clearing is noted as an
  // action of its own, so it differs from a domain in which no primary was ever picked by hand.
  // The changes that choose makes to a primary are not noted here.
  const choosePrimary = (domain: StyleDomain, id: string | null) =>
    editDraft(product, {
      style_references: {
        ...style_references,
        [domain]: { ...style_references[domain], primary_asset_id: id },
      },
      style_primary_edits: {
        ...style_primary_edits,
        [domain]: id ? { action: 'set', asset_id: id, touched: true } : { action: 'clear', touched: true },
      },
    });

  return (
    <>
      <div className="controls">
        <Radio.Group
          aria-label="图片参考模式"
          disabled={!editable}
          value={reference_mode}
          options={[
            { value: 'none', label: '系统默认风格' },
            { value: 'reference', label: '照着参考图的风格' },
          ]}
          onChange={({ target }) => editDraft(product, { reference_mode: target.value })}
        />
        {isEmpty && <span className="hint">当前未添加风格参考图，将使用系统默认风格。</span>}
      </div>
      {isUsed && (
        <div className="suite-styles">
          {STYLE_DOMAINS.map(domain => {
            const { asset_ids, primary_asset_id } = style_references[domain];
            // A photo in the set of one domain isn't offered in the others, because it can have
            // only one role and choosing it twice would overwrite the first.
            const isTaken = (id: string) =>
              STYLE_DOMAINS.some(other => other !== domain && style_references[other].asset_ids.includes(id));
            // The field for the primary narrows this same list to the photos in the domain's set,
            // so nothing outside the set can be picked there.
            const options = references.filter(({ asset_id }) => !isTaken(asset_id)).map(photoOption);
            const name = DOMAIN_NAMES[domain];
            return (
              <section key={domain} aria-label={name}>
                <h3>
                  {name} <small>{asset_ids.length} 张</small>
                </h3>
                <Select
                  mode="multiple"
                  aria-label={name}
                  placeholder="选择该域参考图片集合"
                  disabled={!editable}
                  labelRender={photoLabel}
                  value={asset_ids}
                  options={options}
                  onChange={ids => choose(domain, ids)}
                />
                <Select
                  aria-label={`${name}主参考`}
                  placeholder="从本域集合指定主参考图片"
                  allowClear
                  disabled={!editable || asset_ids.length === 0}
                  labelRender={photoLabel}
                  value={primary_asset_id}
                  options={options.filter(({ value }) => asset_ids.includes(value))}
                  onChange={id => choosePrimary(domain, id ?? null)}
                />
                <div className="controls">
                  <RunButton
                    size="small"
                    disabled={!editable}
                    run={() => addPhotoFor(product, { kind: 'style_assets', domain })}
                  >
                    重新上传并加入本域
                  </RunButton>
                  {primary_asset_id && (
                    <RunButton
                      size="small"
                      disabled={!editable}
                      run={() =>
                        addPhotoFor(product, {
                          kind: 'style_primary',
                          domain,
                          replace_asset_id: primary_asset_id,
                        })
                      }
                    >
                      替换本域主参考
                    </RunButton>
                  )}
                </div>
              </section>
            );
          })}
        </div>
      )}
    </>
  );
}
