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
  // With the frame, two pixels.
  activeShadow: '0 0 0 1px var(--ui-focus)',
  activeOutlineColor: 'var(--ui-focus)',
  controlOutlineWidth: 1,
  // The seller still reads what stands in a field that is closed.
  colorTextDisabled: 'var(--ui-muted)',
};

/**
 * A palette as a theme of antd. `chosen` is the colour of links and of what the seller has chosen. Red would look like a
 * failure there, so it can be another one than that of the main button.
 */
export function designTokens(colors: ColorSet, chosen = colors.primary): ThemeConfig {
  return {
    token: {
      colorPrimary: chosen,
      colorLink: chosen,
      colorLinkHover: colors.text,
      // Around the button that has the focus. antd's own colour is too pale to be seen.
      colorPrimaryBorder: colors.statusRunFg,
      colorInfo: colors.statusRunFg,
      colorBgLayout: colors.pageBg,
      colorBgBase: colors.pageBg,
      colorBgContainer: colors.panel,
      colorBgElevated: 'var(--ui-raised)',
      colorBorder: colors.line2,
      // In a dark palette, antd's own colour stands out more than the border of what can be used.
      colorBorderDisabled: colors.line2,
      colorBorderSecondary: 'var(--ui-line)',
      colorSplit: 'var(--ui-line)',
      colorText: colors.text,
      colorTextSecondary: colors.text2,
      colorTextTertiary: colors.muted,
      colorTextPlaceholder: colors.muted,
      colorSuccess: colors.statusOkFg,
      colorWarning: colors.statusWarnFg,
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
        // antd's own colour can hardly be read.
        colorTextDisabled: 'color-mix(in srgb, var(--ui-muted) 80%, var(--ui-raised))',
        primaryColor: colors.onPrimary,
        colorPrimary: colors.primary,
        colorPrimaryHover: colors.primaryHover,
        // The same for a usual button under the pointer, which would look like one that deletes.
        defaultHoverColor: colors.text,
        defaultHoverBorderColor: 'var(--ui-focus)',
        defaultActiveColor: colors.text,
        defaultActiveBorderColor: 'var(--ui-focus)',
      },
      Table: {
        headerBg: colors.panel,
        headerColor: colors.text2,
        rowHoverBg: colors.panel,
      },
      Card: { colorBgContainer: colors.panel },
      Input: FIELD,
      InputNumber: FIELD,
      Select: {
        ...FIELD,
        selectorBg: FIELD.colorBgContainer,
        optionActiveBg: 'color-mix(in srgb, var(--ui-text) 10%, var(--ui-raised))',
      },
      DatePicker: FIELD,
      Checkbox: FIELD,
      Radio: FIELD,
      Slider: {
        railBg: FIELD.colorBorder,
        railHoverBg: FIELD.colorBorder,
        trackBg: chosen,
        trackHoverBg: chosen,
        handleColor: chosen,
        dotBorderColor: FIELD.colorBorder,
        dotActiveBorderColor: chosen,
      },
      Alert: {
        colorInfoBg: colors.statusRunBg,
        colorInfoBorder: 'transparent',
        colorSuccessBg: colors.statusOkBg,
        colorSuccessBorder: 'transparent',
        colorWarningBg: colors.statusWarnBg,
        colorWarningBorder: 'transparent',
        colorErrorBorder: 'transparent',
      },
    },
  };
}
