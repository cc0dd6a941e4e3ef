// The way out of a value that is refused: Esc gives the current field of a form the value back that it had
// before the user typed into it.
#pragma once

#include "siblings/forms.h"

namespace siblings {

// Call this before the user changes the field.
void FormNoteTypingV(Form* form);
// Call this after the user or somebody else has changed the field.
void FormNoteNewValueV(_FldS* field, bool is_of_user);
// Gives the field its former value back. Returns false when the user has typed nothing since it was last
// checked, when he is on a button or a picture now, and for a memo, where one key would take too much.
bool FormTakeBackTypingB(Form* form);

}  // namespace siblings
