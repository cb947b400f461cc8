import type { ThemeConfig } from 'antd';
import type { ColorSet } from './palettes.ts';

/** For the fields of forms. The variables are set in `kit/styles/palette.css`. */
const FIELD = {
  colorBorder: 'var(--business-input-border)',
  colorBgContainer: 'var(--business-input-bg)',
  hoverBg: 'var(--business-input-bg)',
  activeBg: 'var(--business-input-bg)',
  // Not the palette's main colour: a red frame would say that the field has an error.
  hoverBorderColor: 'var(--ui-focus)',
  activeBorderColor: 'var(--ui-focus)',
  activeShadow: 'none',
  activeOutlineColor: 'transparent',
};

/** A palette as a theme of antd. */
export function designTokens(colors: ColorSet): ThemeConfig {
  return {
    token: {
      colorPrimary: colors.primary,
      colorLink: colors.primary,
      // Not the palette's main colour: red news would look like a failure.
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
