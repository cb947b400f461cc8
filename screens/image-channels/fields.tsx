import { Input, type InputProps, message } from 'antd';
import { type ClipboardEvent, type ReactNode, useId } from 'react';
import { ActionButton } from '../kit/actions/index.ts';
import { type ChannelForm, SERVICE_DEFAULTS, tidyHosts } from './channel-form.ts';

export interface Entering {
  form: ChannelForm;
  /** A key is stored, and stays in use when none is typed. */
  hasKey: boolean;
  enter(part: Partial<ChannelForm>): void;
}

interface FieldProps extends Entering, Omit<InputProps, 'form' | 'name'> {
  name: keyof ChannelForm;
  label: string;
  secret?: boolean;
  hint?: ReactNode;
}

const KEPT = '已保存，留空则继续使用';

/** Without these, a channel can make no image. In a simulation, any key will do, so nobody has to fetch one. */
export function KeyFields({ simulated, ...entering }: Entering & { simulated: boolean }) {
  const { form, hasKey } = entering;
  if (form.protocol === 'ark_seedream_5_flash')
    return (
      <Field
        {...entering}
        secret
        name="api_key"
        label="密钥"
        placeholder={hasKey ? KEPT : ''}
        hint={
          !simulated &&
          '在火山方舟控制台的“API Key 管理”中创建，并在“开通管理”中开通模型。密钥加密保存在这台电脑上，图片费用由火山方舟向你收取。'
        }
      />
    );
  return (
    <>
      <Field
        {...entering}
        secret
        name="access_key_id"
        label="访问密钥ID"
        placeholder={hasKey ? 'AK ID留空保留已保存值' : ''}
      />
      <Field
        {...entering}
        secret
        name="secret_access_key"
        label="访问密钥"
        placeholder={hasKey ? KEPT : '即梦秘密访问密钥'}
        hint={
          !simulated &&
          '在火山引擎控制台的“访问密钥”中创建。密钥加密保存在这台电脑上，图片费用由火山引擎向你收取。'
        }
      />
      <Field
        {...entering}
        name="storage_bucket"
        label="存储桶"
        placeholder="参考图存储桶"
        hint="制作时，商品照片存放在你的火山引擎对象存储里。"
      />
      <Field
        {...entering}
        name="storage_region"
        label="存储区域"
        placeholder="必填：存储区域，例如cn-beijing"
      />
    </>
  );
}

/** Everything that is usually right as it is. `hasNewHost`: the seller has come to allow a host. */
export function MoreFields({ hasNewHost, ...entering }: Entering & { hasNewHost: boolean }) {
  const { form, hasKey, enter } = entering;
  return (
    <>
      <Field {...entering} name="name" label="渠道名称" maxLength={80} />
      {form.protocol === 'ark_seedream_5_flash' ? (
        <>
          <Field {...entering} name="base_url" label="接口地址" />
          <Field {...entering} name="model" label="模型" placeholder="保存渠道时必填：实际模型ID" />
          <ActionButton size="small" onClick={() => enter(SERVICE_DEFAULTS[form.protocol])}>
            恢复默认接口和模型
          </ActionButton>
        </>
      ) : (
        <>
          <Field
            {...entering}
            secret
            name="storage_access_key_id"
            label="独立存储AK"
            placeholder={hasKey ? '留空则不改变' : '存储桶用另一对密钥时填写'}
          />
          <Field
            {...entering}
            secret
            name="storage_secret_access_key"
            label="独立存储SK"
            placeholder={hasKey ? '留空则不改变' : '存储桶用另一对密钥时填写'}
          />
        </>
      )}
      <Field
        {...entering}
        name="price_note"
        label="费用说明"
        maxLength={200}
        placeholder="费用说明（选填，可不填写）；实际费用以账单为准"
      />
      <Field
        {...entering}
        name="download_hosts"
        label="下载域名"
        autoFocus={hasNewHost}
        placeholder="图片存放在其他域名时填写，用逗号分开"
        onBlur={() => enter({ download_hosts: tidyHosts(form.download_hosts) })}
      />
    </>
  );
}

/** The key is what most sellers have come for. */
export function focusKey(part: HTMLElement | null): void {
  part?.querySelector<HTMLElement>('input[type=password]')?.focus();
}

function Field({ form, hasKey: _, enter, name, label, secret, hint, ...input }: FieldProps) {
  const id = useId();
  const Control = secret ? Input.Password : Input;
  return (
    <>
      <label htmlFor={id}>{label}</label>
      <div>
        <Control
          id={id}
          value={form[name]}
          spellCheck={false}
          // Browsers fill in a saved password despite "off", but never a new one.
          autoComplete={secret ? 'new-password' : 'off'}
          onChange={({ target }) => enter({ [name]: target.value })}
          onPaste={secret ? refuseLines : undefined}
          {...input}
        />
        {hint && <p className="hint">{hint}</p>}
      </div>
    </>
  );
}

/** The field would join the lines, and the service would refuse the key. */
function refuseLines(event: ClipboardEvent): void {
  if (!/[\r\n]/.test(event.clipboardData.getData('text').trim())) return;
  event.preventDefault();
  void message.error('复制的内容有多行，请只复制密钥');
}
