import type { ThemeConfig } from 'antd';
import type { ColorSet } from './palettes.ts';

export const FONT_FAMILY = '"Microsoft YaHei UI", "PingFang SC", "Noto Sans CJK SC", system-ui, sans-serif';

/** Shades that the control kit needs between those of a palette. */
interface Shades {
  /** The many lines within a panel. */
  thinLine: string;
  /** What floats above a panel: lists, menus, dialogs. */
  raised: string;
}

/** A palette as the control kit takes it. */
export function designTokens(colors: ColorSet, { thinLine, raised }: Shades): ThemeConfig {
  return {
    token: {
      colorPrimary: colors.primary,
      colorLink: colors.primary,
      colorInfo: colors.primary,
      colorLinkHover: colors.primaryHover,
      colorBgLayout: colors.pageBg,
      colorBgBase: colors.pageBg,
      colorBgContainer: colors.panel,
      colorBgElevated: raised,
      colorBorder: colors.line2,
      colorBorderSecondary: thinLine,
      colorText: colors.text,
      colorTextSecondary: colors.text2,
      colorTextTertiary: colors.muted,
      fontSize: 13,
      controlHeight: 32,
      borderRadius: 6,
      fontFamily: FONT_FAMILY,
    },
    components: {
      Layout: { bodyBg: colors.pageBg, siderBg: colors.sideBg, headerBg: colors.panel },
      Menu: {
        darkItemBg: colors.sideBg,
        darkItemColor: colors.sideFg,
        darkItemSelectedBg: colors.sideOnBg,
        darkItemSelectedColor: colors.sideOnFg,
        darkItemHoverBg: colors.sideOnBg,
      },
      Button: {
        primaryColor: colors.onPrimary,
        colorPrimary: colors.primary,
        colorPrimaryHover: colors.primaryHover,
      },
      Table: {
        headerBg: colors.panel,
        headerColor: colors.text2,
        rowHoverBg: colors.panel,
      },
      Card: { colorBgContainer: colors.panel },
      // Plain news is no failure, even where the palette's main colour is red.
      Alert: {
        colorInfo: colors.statusRunFg,
        colorInfoBg: colors.statusRunBg,
        colorInfoBorder: 'transparent',
      },
    },
  };
}
