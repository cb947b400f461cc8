/*
 * Edits one image channel, of which only the service and the key have fields. The form opens with
 * the channel in use or a new one, and the other settings stay in the form's store without being
 * shown. Choosing another service rewrites those settings through `withService`; saving sends the
 * whole store through `toSave` and hands the returned channels to the parent. A failure stays
 * visible below the buttons until the next attempt.
 */
import { SaveOutlined } from '@ant-design/icons';
import { Alert, Input, message, Select } from 'antd';
import { type ReactNode, useState } from 'react';
import { type ImageChannel, singleImageChannel } from '../../../contract/image-profiles.ts';
import { leavesDoubt } from '../../../contract/phrases.ts';
import { ActionButton, ActionForm } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { IMAGE_SERVICES, type ImageService, ownImageProfiles } from '../../kit/image-profiles.ts';
import { tellFailure } from '../../kit/tell-failure.ts';
import { SAVE_LIMIT } from '../../kit/time-limit.ts';
import { type ChannelForm, formOf, newImageProfileForm, toSave, withService } from './channel-form.ts';

interface Props {
  channels: readonly ImageChannel[];
  /** Gets all channels, and the id of the saved one. */
  onSaved(channels: ImageChannel[], id: string): void;
  /** More buttons, beside the one that saves. */
  children?: ReactNode;
}

/**
 * The protocol ids become the option values and their names the labels, so the select gives
 * `withService` an id that it can look up.
 */
const SERVICES = Object.entries(IMAGE_SERVICES).map(([value, label]) => ({ value, label }));

/** One of the seller's image channels. Usually only its key has to be entered. */
export function ImageChannelEditor({ channels, onSaved, children }: Props) {
  const [form] = ActionForm.useForm<ChannelForm>();
  // Worked out once, on the first render. A new `channels` array from the parent later on doesn't
  // replace what the seller has typed, and a new channel keeps the random id that it got here.
  const [opening] = useState(() => openingForm(channels));
  const [failure, setFailure] = useState('');

  async function save() {
    // With `true` the form gives its whole store, not just the fields on the page. Without it,
    // `id`, `base_url`, `model` and the storage settings would be missing from what is saved. The
    // service change below needs it for the same reason.
    const typed = form.getFieldsValue(true);
    // Clears the message of the last attempt, so that an old failure doesn't stand there while the
    // new one runs.
    setFailure('');
    try {
      const saved = await invokeInBackground('sop.image_profile_save', toSave(typed), SAVE_LIMIT);
      void message.success('图片渠道已保存');
      // The id comes from the form, as the command answers with the list of channels and doesn't
      // say which one was saved.
      onSaved(saved, typed.id);
    } catch (error) {
      setFailure(userErrorText(error));
      tellFailure(error);
    }
  }

  return (
    <ActionForm<ChannelForm>
      form={form}
      name="image-channel"
      layout="vertical"
      requiredMark={false}
      autoComplete="off"
      initialValues={opening}
      onFinish={save}
    >
      <ActionForm.Item name="protocol" label="图片协议">
        <Select
          options={SERVICES}
          onChange={(service: ImageService) =>
            form.setFieldsValue(withService(form.getFieldsValue(true), service))
          }
        />
      </ActionForm.Item>
      <ActionForm.Item name="api_key" label="密钥">
        <Input.Password autoComplete="new-password" />
      </ActionForm.Item>
      <div className="controls">
        <div className="controls-end">
          {children}
          <ActionButton uiRole="primary" type="primary" htmlType="submit" icon={<SaveOutlined />}>
            保存
          </ActionButton>
        </div>
      </div>
      {failure && <Alert type={leavesDoubt(failure) ? 'warning' : 'error'} showIcon title={failure} />}
    </ActionForm>
  );
}

/** The channel in use, so that the seller can replace its key at once. Without one, a new channel. */
function openingForm(channels: readonly ImageChannel[]): ChannelForm {
  // Only the seller's own channels are considered. When `singleImageChannel` picks none of them,
  // the last in the list is opened; an empty list leads to a new form.
  const own = ownImageProfiles(channels);
  const current = singleImageChannel(own) ?? own.at(-1);
  return current ? formOf(current) : newImageProfileForm();
}
