// A new order, entered field by field as a user would.
#pragma once

// Loads the fields of the module ORDERS from the repository and prints what they make of some entries.
bool EnterAnOrder();
