import { useEffect } from 'react';
import type { LeaveGuardSlot, Navigate } from '../kit/navigate.ts';
import { RegionErrorBoundary } from '../kit/region-boundary.tsx';
import { useProductsGuard } from '../plan/open-product/open-products.ts';
import { createAssistant } from './assistant.ts';
import { AssistantContext } from './assistant-context.ts';
import { Conversation } from './conversation.tsx';
import { AssistantHistoryPanel } from './panel/index.tsx';
import './assistant.css';

/** It outlasts the page, with what the seller has typed. */
const assistant = createAssistant();

/** The seller says what they want. Beside the conversation stands what the assistant remembers and does. */
export function AssistantPage({ navigate, leaveGuard }: { navigate: Navigate; leaveGuard: LeaveGuardSlot }) {
  useEffect(assistant.follow, []);
  useProductsGuard(leaveGuard);
  return (
    <AssistantContext value={assistant}>
      <div className="assistant">
        <Conversation navigate={navigate} />
        <RegionErrorBoundary region="Assistant.Records">
          <AssistantHistoryPanel navigate={navigate} />
        </RegionErrorBoundary>
      </div>
    </AssistantContext>
  );
}
