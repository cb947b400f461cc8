import { message } from 'antd';
import { invokeCommand } from './command.ts';
import { userErrorText } from './error-text.ts';

/** The text beside every button that opens the manual. */
export const MANUAL_NOTICE = '说明书第 9 步中的模型配置已不需要填写';
export const MANUAL_HINT = '其余步骤完成后，把应用与表格的信息填入“飞书连接”。';

/** Opens the Feishu manual. A failure is shown as a toast, unless the caller shows it. */
export async function openFeishuManual(
  showFailure: (text: string) => void = text => void message.error(text),
): Promise<void> {
  try {
    await invokeCommand('help.feishu_pdf');
  } catch (error) {
    showFailure(userErrorText(error));
  }
}
