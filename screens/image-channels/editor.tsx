/*
 * Edits one channel at a time in a single `form` state. Picking a channel, adding one or changing
 * the service replaces that state through `open`, while the fields merge single values into it
 * through `enter`. A save sends the whole form, refills it from the stored result and hands the
 * new list to the parent. The id in the form ties this together: looked up in `channels`, it
 * decides which channel is selected, whether a key is kept and what the connection check tests.
 */
import { PlusOutlined, SaveOutlined } from '@ant-design/icons';
import { Alert, message, Select } from 'antd';
import { type ReactNode, useId, useRef, useState } from 'react';
import type { ImageChannel } from '../../contract/images/channels.ts';
import { ActionButton, ActionForm } from '../kit/actions/index.ts';
import { invokeInBackground } from '../kit/command.ts';
import { userErrorText } from '../kit/error-text.ts';
import { FailureAlert } from '../kit/failure-alert.tsx';
import {
  IMAGE_SERVICES,
  type ImageService,
  imageProfileOption,
  isBuiltinImageProfile,
  ownImageProfiles,
} from '../kit/image-channels.ts';
import { SAVE_LIMIT } from '../kit/time-limit.ts';
import {
  type ChannelForm,
  formOf,
  newImageProfileForm,
  openingForm,
  type StoppedChannel,
  toSave,
} from './channel-form.ts';
import { ConnectionCheck } from './connection-check.tsx';
import { type Entering, focusKey, KeyFields, MoreFields } from './fields.tsx';
import './channel-editor.css';

interface Props {
  /**
   * A newly saved channel counts as stored here once the parent passes the new list down.
   */
  channels: readonly ImageChannel[];
  /** No image is really made. */
  simulated: boolean;
  /** The seller can only look at the channels. */
  disabled?: boolean;
  /** A plan under way needs this kind of service. */
  serviceFixed?: boolean;
  /** Opened first, when images have stopped because of it. */
  stopped?: StoppedChannel;
  /** A save has begun or ended. */
  onSaving?(saving: boolean): void;
  /** Gets all channels, and the id of the saved one. */
  onSaved(channels: ImageChannel[], id: string): void;
  /** More buttons, before the one that saves. */
  children?: ReactNode;
}

const SERVICES = Object.entries(IMAGE_SERVICES).map(([value, label]) => ({ value, label }));

/** One of the seller's image channels. Usually, only its key has to be entered. */
export function ImageChannelEditor({
  channels,
  simulated,
  disabled,
  serviceFixed,
  stopped,
  onSaving,
  onSaved,
  children,
}: Props) {
  const id = useId();
  const own = ownImageProfiles(channels);
  // Built on the first render only, so a later change of `channels` or `stopped` never overwrites
  // what is being typed. To open on another stopped channel, the editor has to be mounted anew.
  const [form, setForm] = useState(() => openingForm(own, stopped));
  const [saving, setSaving] = useState(false);
  const [failure, setFailure] = useState('');
  // Limits the search for the key field to the main fields, away from the storage keys under the
  // further settings.
  const fields = useRef<HTMLDivElement>(null);

  // Undefined for a new channel. The selection is then empty, no key counts as kept, and the
  // connection check is disabled.
  const stored = own.find(channel => channel.id === form.id);
  // Merges into the latest state, so two calls before the next render don't undo each other.
  const enter = (part: Partial<ChannelForm>) => setForm(form => ({ ...form, ...part }));
  const open = (form: ChannelForm) => {
    setForm(form);
    // The message was about the form that is being replaced.
    setFailure('');
  };
  /** A stored channel stays as it is: with another service, it would lose its key. */
  const changeService = (service: ImageService) => {
    // The new form has its own id, the default address and model, and blank keys, so a key typed
    // for the other service is dropped. The note and the hosts are carried over.
    const { price_note, download_hosts } = form;
    open({ ...newImageProfileForm(own, service), price_note, download_hosts });
  };

  async function save() {
    // The parent has to know as well: the dialog ignores its cancel event while a save runs.
    const busy = (saving: boolean) => {
      setSaving(saving);
      onSaving?.(saving);
    };
    busy(true);
    // Takes the old alert away, so that a second failure mounts a new one, which is scrolled into
    // view again.
    setFailure('');
    try {
      const list = await invokeInBackground('sop.image_profile_save', toSave(form), SAVE_LIMIT);
      const saved = list.find(channel => channel.id === form.id);
      // The typed keys go blank here, because a form made from a stored channel holds none.
      if (saved) open(formOf(saved));
      void message.success('图片渠道已保存');
      onSaved(list, form.id);
    } catch (error) {
      // The form keeps its id and its key, so pressing save again repeats the same request.
      setFailure(userErrorText(error));
    } finally {
      // Also runs after a refusal. Otherwise the dialog would go on ignoring its cancel event.
      busy(false);
    }
  }

  const hasKey = stored?.has_key ?? false;
  const entering: Entering = { form, hasKey, enter };
  const unused = unusedKeys(channels, simulated);
  // A key of blanks counts as missing, unless one is already stored. For the other service, this
  // doesn't hold the save back.
  const missesKey = form.protocol === 'ark_seedream_5_flash' && !hasKey && !form.api_key.trim();
  return (
    <ActionForm
      className="channel-editor"
      name="image-channel"
      autoComplete="off"
      disabled={disabled}
      onFinish={save}
    >
      {unused && <Alert type="warning" showIcon title={unused} />}
      <div className="channel-settings">
        <div ref={fields} className="channel-fields">
          {own.length > 0 && (
            <>
              <label htmlFor={`${id}-channel`}>图片渠道</label>
              <div className="controls">
                <Select
                  id={`${id}-channel`}
                  placeholder="复用正式图片渠道（选填，可不填写）"
                  disabled={saving}
                  options={own.map(imageProfileOption)}
                  value={stored?.id}
                  onChange={chosen => {
                    const channel = own.find(({ id }) => id === chosen);
                    if (channel) open(formOf(channel));
                  }}
                />
                <ActionButton
                  icon={<PlusOutlined />}
                  disabled={disabled}
                  onClick={() => {
                    open(newImageProfileForm(own));
                    focusKey(fields.current);
                  }}
                >
                  新建
                </ActionButton>
              </div>
            </>
          )}
          <label htmlFor={`${id}-service`}>图片协议</label>
          <Select
            id={`${id}-service`}
            disabled={disabled || saving || serviceFixed}
            options={SERVICES}
            value={form.protocol}
            onChange={changeService}
          />
          {form.protocol === 'jimeng46_cv' && (
            <p className="hint channel-limits">即梦只画场景和背景，不做整张图片。</p>
          )}
          <KeyFields {...entering} simulated={simulated} />
        </div>
        <details open={stopped?.download_host !== undefined}>
          <summary>
            更多设置<small>名称、费用说明、下载域名、连接检查</small>
          </summary>
          <div className="channel-fields">
            <MoreFields {...entering} hasNewHost={stopped?.download_host !== undefined} />
          </div>
          <ConnectionCheck key={stored?.id} channel={stored} disabled={disabled} />
        </details>
      </div>
      <div className="controls">
        <div className="controls-end">
          {children}
          <ActionButton
            uiRole="primary"
            type="primary"
            htmlType="submit"
            icon={<SaveOutlined />}
            disabled={disabled || missesKey}
            disabledReason={missesKey ? '请先填写密钥' : undefined}
          >
            保存
          </ActionButton>
        </div>
      </div>
      {failure && (
        <div ref={showWhole}>
          <FailureAlert failure={failure} />
        </div>
      )}
    </ActionForm>
  );
}

/** The seller should not wonder later why an image wasn't made with the key that they type here. */
function unusedKeys(channels: readonly ImageChannel[], simulated: boolean): string {
  // Comes first, since in a simulation the notice about the built-in key would not apply, even
  // when that key exists.
  if (simulated) return '现在是模拟做图，不收费。密钥可以随便填：它不会用来制作真实图片，只留在模拟数据里。';
  return channels.some(channel => isBuiltinImageProfile(channel) && channel.has_key)
    ? '单张图片先用软件自带的密钥。它不能用时，会先问你，再用这里的。'
    : '';
}

/** With all settings open, the end of the form can be below the window. */
function showWhole(notice: HTMLElement | null): void {
  // Scrolls no further than needed, and not at all when the alert is already visible. React passes
  // null when the alert goes away. As a ref, the function must stay the same between renders: one
  // written inline would scroll again at each keystroke.
  notice?.scrollIntoView({ block: 'nearest' });
}
