import { CategorySyncCard } from './category-sync-card.tsx';
import { ColorThemeCard } from './color-theme-card.tsx';
import { DisplaySizeCard } from './display-size-card.tsx';
import './settings.css';

/** The settings of this machine. They hold for all stores. Above them, the shell shows those of the Feishu tables. */
export function SettingsPage() {
  return (
    <div className="page form-page">
      <CategorySyncCard />
      <ColorThemeCard>
        <DisplaySizeCard />
      </ColorThemeCard>
    </div>
  );
}
