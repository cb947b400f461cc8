import { CategorySyncCard } from './category-sync-card.tsx';
import { ColorThemeCard } from './color-theme-card.tsx';
import { DisplaySizeCard } from './display-size-card.tsx';
import { FeishuConnectionForm } from './feishu-connection-form.tsx';
import './settings.css';

/** The settings of this machine. They hold for all stores. */
export function SettingsPage() {
  return (
    <div className="page form-page">
      <CategorySyncCard />
      <ColorThemeCard>
        <DisplaySizeCard />
      </ColorThemeCard>
      <FeishuConnectionForm />
    </div>
  );
}
