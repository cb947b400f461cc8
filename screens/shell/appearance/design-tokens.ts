import type { ThemeConfig } from 'antd';
import type { ColorSet } from './palettes.ts';

/** What the user fills in. Its colours, like all that a palette doesn't hold itself, stand in the style sheet. */
const FIELD = {
  colorBorder: 'var(--business-input-border)',
  colorBgContainer: 'var(--business-input-bg)',
  hoverBg: 'var(--business-input-bg)',
  activeBg: 'var(--business-input-bg)',
  // Where the cursor stands is no failure, even where the palette's main colour is red.
  hoverBorderColor: 'var(--ui-focus)',
  activeBorderColor: 'var(--ui-focus)',
  activeShadow: 'none',
  activeOutlineColor: 'transparent',
};

/** A palette as the control kit takes it. */
export function designTokens(colors: ColorSet): ThemeConfig {
  return {
    token: {
      colorPrimary: colors.primary,
      colorLink: colors.primary,
      // Plain news is no failure, even where the palette's main colour is red.
      colorInfo: colors.statusRunFg,
      colorLinkHover: colors.primaryHover,
      colorBgLayout: colors.pageBg,
      colorBgBase: colors.pageBg,
      colorBgContainer: colors.panel,
      colorBgElevated: 'var(--ui-raised)',
      colorBorder: colors.line2,
      colorBorderSecondary: 'var(--ui-line)',
      colorSplit: 'var(--ui-line)',
      colorText: colors.text,
      colorTextSecondary: colors.text2,
      colorTextTertiary: colors.muted,
      colorTextPlaceholder: colors.muted,
      colorError: colors.statusFailFg,
      colorErrorBg: colors.statusFailBg,
      fontSize: 13,
      controlHeight: 32,
      borderRadius: 6,
      fontFamily: 'var(--ui-font)',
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
      Input: FIELD,
      InputNumber: FIELD,
      Select: { ...FIELD, selectorBg: FIELD.colorBgContainer },
      DatePicker: FIELD,
      Checkbox: FIELD,
      Radio: FIELD,
      Slider: {
        railBg: FIELD.colorBorder,
        railHoverBg: FIELD.colorBorder,
        trackBg: colors.primary,
        trackHoverBg: colors.primary,
        handleColor: colors.primary,
        dotBorderColor: FIELD.colorBorder,
        dotActiveBorderColor: colors.primary,
      },
      Alert: {
        colorInfoBg: colors.statusRunBg,
        colorInfoBorder: 'transparent',
      },
    },
  };
}
