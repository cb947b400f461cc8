/*
 * Offers a panel for each kind of images, with an icon, a sentence and a button. The button sets
 * the mode in the shared brief, and the page, which follows that mode, then shows the brief in
 * place of this list.
 */
import { AppstoreOutlined, PictureOutlined, ProfileOutlined, TagsOutlined } from '@ant-design/icons';
import type { ReactNode } from 'react';
import {
  BRIEF_MODES,
  type BriefMode,
  imagePromptModeLabels,
} from '../../contract/images/image-prompt-form.ts';
import { RunButton } from '../kit/actions/index.ts';
import { useOpenBrief } from './open-brief-context.ts';

/**
 * The `Record` demands an entry for each mode, so a new one can't be added without its icon and
 * text.
 */
const WAYS: Record<BriefMode, { icon: ReactNode; text: string }> = {
  main: { icon: <PictureOutlined />, text: '按卖点和场景安排每张主图。' },
  sku: { icon: <TagsOutlined />, text: '按实际SKU展示规格、颜色和供货内容。' },
  detail: { icon: <ProfileOutlined />, text: '安排详情内容、长图和切片。' },
  all: { icon: <AppstoreOutlined />, text: '统一制作主图、SKU图和详情图。' },
};

/** The four kinds of briefs. None of them is the usual one. */
export function ImageWays() {
  const { choose } = useOpenBrief();
  return (
    <>
      <ul className="image-ways">
        {BRIEF_MODES.map(mode => (
          <li key={mode} className="panel">
            <span aria-hidden="true">{WAYS[mode].icon}</span>
            <h2>{imagePromptModeLabels[mode]}</h2>
            <p>{WAYS[mode].text}</p>
            <RunButton uiRole="functional" icon={null} run={() => choose(mode)}>
              {`进入${imagePromptModeLabels[mode]}`}
            </RunButton>
          </li>
        ))}
      </ul>
      <p className="hint">写好后，连同照片一起交给设计师或其他做图工具。</p>
    </>
  );
}
