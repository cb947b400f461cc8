import { CategorySyncCard } from './category-sync-card.tsx';
import { ColorThemeCard } from './color-theme-card.tsx';
import { DisplaySizeCard } from './display-size-card.tsx';
import { FeishuConnectionForm } from './feishu-connection-form.tsx';
import './settings.css';

/** What holds for this machine and all its stores. */
export function SettingsPage() {
  return (
    <div className="settings-column">
      <CategorySyncCard />
      <ColorThemeCard>
        <DisplaySizeCard />
      </ColorThemeCard>
      <FeishuConnectionForm />
    </div>
  );
}
